# Read by ctest. The longest test starts first, so that the others run beside it.
set_tests_properties(files.Package.BundleOfLogs PROPERTIES COST 1000)
# These write to the one log of last resort.
set_tests_properties(
  core.LogTest.FollowsNoLinkInTheFolderForTemporaryFiles
  application.Users.EachScansRightAfterTheInstallation
  application.Users.NoneReachesAnothersFilesThroughTheDataFolder
  application.Application.FindsOutWhyNothingCanBeKept
  profiles.Profiles.ProtectedFolderIsNoSuccess
  drv.DataEntry.TransfersANamedUsersProfilesButFollowsNoLinkOfHis
  drv.Session.AllowsEachCommandInItsStateOnly
  PROPERTIES RESOURCE_LOCK last_resort)
