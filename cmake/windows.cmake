# The library for its real platform: a 64-bit Windows export driver. It imports only memory and
# string routines of the kernel. An export driver is started by DllInitialize, not by an entry point.
# Kernel stacks are small.
set(driver_options -mno-ms-bitfields -flto -Wframe-larger-than=2048)
target_compile_definitions(stack PRIVATE OSTREL_IN_KERNEL)
target_compile_options(stack PRIVATE ${driver_options})

include(cmake/hardware_layer.cmake)
add_library(hardware_layer OBJECT ${layer_sources})
target_compile_definitions(hardware_layer PRIVATE OSTREL_IN_KERNEL)
target_compile_options(hardware_layer PRIVATE ${stack_options} ${driver_options})

# A command passes through some fifty small functions in as many sources. The linker of this platform
# fails when it is to optimise across them. So the compiler makes one object of them before.
separate_arguments(flags UNIX_COMMAND "${CMAKE_CXX_FLAGS}")
set(CMAKE_CXX_STANDARD_LIBRARIES "-lntoskrnl -lgcc")
function(add_driver name)
  add_custom_command(
    OUTPUT ${name}.obj
    COMMAND ${CMAKE_CXX_COMPILER} ${flags} -fno-exceptions ${driver_options} -Werror -x lto -c ${ARGN}
            -o ${name}.obj
    DEPENDS ${ARGN}
    COMMENT "Optimising ${name}.sys across its sources"
    COMMAND_EXPAND_LISTS VERBATIM)
  add_library(${name} SHARED ${name}.obj project_ostrel/exports.def)
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX PREFIX "" SUFFIX .sys)
  target_link_options(${name} PRIVATE -nostdlib
                      -Wl,--subsystem,native,--entry=0,--dynamicbase,--nxcompat)
endfunction()
add_driver(ostrel $<TARGET_OBJECTS:stack>)
add_driver(ostrel_with_module $<TARGET_OBJECTS:hardware_layer> ${objects_below_layer})
