# The library for its real platform: a 64-bit Windows export driver. It imports only memory and
# string routines of the kernel. An export driver is started by DllInitialize, not by an entry point.
target_compile_definitions(stack PRIVATE OSTREL_IN_KERNEL)
# Kernel stacks are small.
target_compile_options(stack PRIVATE -Wframe-larger-than=2048 -mno-ms-bitfields)

add_library(ostrel SHARED $<TARGET_OBJECTS:stack> project_ostrel/exports.def)
set_target_properties(ostrel PROPERTIES LINKER_LANGUAGE CXX PREFIX "" SUFFIX .sys)
set(CMAKE_CXX_STANDARD_LIBRARIES "-lntoskrnl -lgcc")
target_link_options(ostrel PRIVATE -nostdlib -Wl,--subsystem,native,--entry=0,--dynamicbase,--nxcompat)
