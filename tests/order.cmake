# Read by ctest. The longest test starts first, so that the others run beside it.
set_tests_properties(files.Package.BundleOfLogs PROPERTIES COST 1000 TIMEOUT 900)
