// What the stack's AHCI driver asks of its host.
#pragma once

#include "host/hardware/ahci_controller.h"
#include "src/pal/virtual_pal.h"

namespace host {

host_adapter_context adapter_context(ahci_controller& controller);

}  // namespace host
