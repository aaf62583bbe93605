// The debug commands of the services.
#pragma once

void services_cli_register();
