// The debug commands of the board.
#pragma once

void board_cli_register();
