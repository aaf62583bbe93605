// The debug commands "hal i2c ...".
#pragma once

void cli_hal_i2c_register();
