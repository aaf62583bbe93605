// The debug commands "hal ...".
#pragma once

void cli_hal_register();
