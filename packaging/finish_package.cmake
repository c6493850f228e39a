# Gives the installed files the form that Debian wants, just before they are packed.
set(root ${CPACK_TEMPORARY_DIRECTORY})

# Functions keep their names, so that crash reports are worth reading.
file(GLOB programs ${root}/usr/lib/zelk/bin/zelk ${root}/usr/lib/zelk/bin/zelkkeepalive)
execute_process(COMMAND strip --strip-debug --remove-section=.comment ${programs} COMMAND_ERROR_IS_FATAL ANY)
set(reason "# Crash reports name functions by the symbol table.\n")
string(APPEND reason "zelk: unstripped-binary-or-object\n")
file(WRITE ${root}/usr/share/lintian/overrides/zelk "${reason}")

string(TIMESTAMP now "%a, %d %b %Y %H:%M:%S +0000" UTC)
file(WRITE ${root}/usr/share/doc/zelk/changelog "zelk (${CPACK_PACKAGE_VERSION}) unstable; urgency=medium

  * Built from ${CPACK_ZELK_REVISION}.

 -- ${CPACK_PACKAGE_CONTACT}  ${now}
")
execute_process(COMMAND gzip -9n ${root}/usr/share/doc/zelk/changelog ${root}/usr/share/man/man1/zelk.1
                COMMAND_ERROR_IS_FATAL ANY)
