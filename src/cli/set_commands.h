// The registration of the command group "set".
#pragma once

void cli_set_register();
