# Writes the version, the revision and the time to the header OUTPUT. It runs at every build, but
# leaves the header alone if only the time differs, so that nothing is compiled again.

set(revision 000000000000)
if(EXISTS ${SOURCE_DIR}/.git)
  execute_process(COMMAND git -C ${SOURCE_DIR} rev-parse HEAD
                  OUTPUT_VARIABLE head RESULT_VARIABLE status ERROR_QUIET)
  if(status EQUAL 0)
    string(SUBSTRING ${head} 0 12 revision)
  endif()
endif()

set(identity "// SOURCE_DATE_EPOCH=$ENV{SOURCE_DATE_EPOCH}
#define KELBRANT_VERSION \"${VERSION}\"
#define KELBRANT_REVISION \"${revision}\"
")
if(EXISTS ${OUTPUT})
  file(READ ${OUTPUT} previous)
  string(FIND "${previous}" "${identity}" at)
  if(at EQUAL 0)
    return()
  endif()
endif()

# CMake gives the time of SOURCE_DATE_EPOCH if that is set.
string(TIMESTAMP time "%Y-%m-%d %H:%M" UTC)
file(WRITE ${OUTPUT} "${identity}#define KELBRANT_BUILD_TIME \"${time}\"\n")
