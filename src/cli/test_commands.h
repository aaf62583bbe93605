// The commands of the group "test".
#pragma once

void cli_test_register();
