import type { Services } from '@/kernel/services'

/**
 * Members of services that only remote add-ons and tests use. The type check fails here if one is deleted or
 * renamed.
 */
export type OfferedMembers = [
  Services['$qxAddonManager']['getRemoteAddonName'],
  Services['$qxApp'][
    'createState' | 'getSchema' | 'isKeyboardVisible' | 'waitForSSOAuthentication'],
  Services['$qxContentLinksHelper']['filterSupportedSites'],
  Services['$qxCourse']['canGetModuleByInstance' | 'invalidateModuleByInstance'],
  Services['$qxCourseDelegate']['isModuleDisabled' | 'updateContentHandlers'],
  Services['$qxCourseHelper']['getModuleCourseIdByInstance' | 'getSectionDownloadId'],
  Services['$qxCoursePrefetchDelegate'][
    | 'canModuleUseCheckUpdates'
    | 'getModuleFiles'
    | 'getModuleRevision'
    | 'isModuleDownloadable'
    | 'moduleHasUpdates'
    | 'prefetchModule'
    | 'updatePrefetchHandlers'],
  Services['$qxCourses']['getStoredCourse' | 'isMyCoursesDisabled' | 'isSearchCoursesDisabled'],
  Services['$qxCoursesDelegate']['updateNavHandlers'],
  Services['$qxCronDelegate']['hasSyncHooks'],
  Services['$qxEmulatorClipboard']['paste'],
  Services['$qxEmulatorHelper']['isMac' | 'isWindows'],
  Services['$qxEmulatorLocalNotifications'][
    | 'clearAll'
    | 'get'
    | 'getAll'
    | 'getDefaults'
    | 'getIds'
    | 'getScheduledIds'
    | 'getTriggeredIds'
    | 'isPresent'
    | 'isTriggered'
    | 'registerPermission'
    | 'setDefaults'
    | 'update'],
  Services['$qxEmulatorMediaCapture']['captureImage'],
  Services['$qxEmulatorPushNotifications'][
    | 'clearAllNotifications'
    | 'finish'
    | 'getApplicationIconBadgeNumber'
    | 'hasPermission'
    | 'subscribe'
    | 'unregister'
    | 'unsubscribe'],
  Services['$qxFilepool'][
    | 'clearAllPackagesStatus'
    | 'clearFilepool'
    | 'componentHasFiles'
    | 'getDirectoryUrlByUrl'
    | 'getFileDownloadId'
    | 'getFilesByComponent'
    | 'getPackageId'
    | 'getRevisionFromFileList'
    | 'getRevisionFromUrl'
    | 'getSrcByUrl'
    | 'getTimemodifiedFromFileList'
    | 'isFileUpdateUnknown'],
  Services['$qxFileSession']['addFile' | 'removeFile'],
  Services['$qxFileUploader']['storeFilesToUpload' | 'uploadGenericFile'],
  Services['$qxFileUploaderHelper'][
    | 'errorMaxBytes'
    | 'filePickerClosed'
    | 'fileUploaded'
    | 'getStoredFiles'
    | 'markOfflineFiles'
    | 'showConfirmAndUploadInSite'],
  Services['$qxFS'][
    | 'canBeEmbedded'
    | 'cleanExtension'
    | 'concatenatePaths'
    | 'createFile'
    | 'FORMATBINARYSTRING'
    | 'FORMATDATAURL'
    | 'FORMATTEXT'
    | 'getExtensions'
    | 'getExtensionType'
    | 'getFileAndDirectoryFromPath'
    | 'getFileExtension'
    | 'getFileObjectFromFileEntry'
    | 'getFolderIcon'
    | 'getInternalURL'
    | 'getMimeType'
    | 'getMimetypeType'
    | 'guessExtensionFromUrl'
    | 'init'
    | 'isExtensionInGroup'
    | 'normalizeFileName'
    | 'readFileData'
    | 'removeExtension'
    | 'removeStartingSlash'
    | 'replaceInFile'
    | 'usesHTMLAPI'],
  Services['$qxGroups']['NOGROUPS'],
  Services['$qxLang']['getAllCustomStrings' | 'getCustomStrings'],
  Services['$qxLog']['info' | 'warn'],
  Services['$qxPrefetchFactory']['createPrefetchHandler'],
  Services['$qxQuestion'][
    | 'compareAllAnswers'
    | 'convertAnswersArrayToObject'
    | 'getAnswer'
    | 'getBasicAnswers'
    | 'getQuestionSlotFromName'
    | 'getState'
    | 'isExtraAnswer'
    | 'removeAnswer'
    | 'removeAttemptAnswers'
    | 'removeAttemptQuestions'
    | 'removeQuestionPrefix'],
  Services['$qxQuestionBehaviourDelegate']['updateQuestionBehaviourHandlers'],
  Services['$qxQuestionDelegate']['updateQuestionHandlers'],
  Services['$qxQuestionHelper'][
    | 'directiveInit'
    | 'extractQbehaviourButtons'
    | 'extractQbehaviourCBM'
    | 'extractQbehaviourRedoButton'
    | 'extractQbehaviourSeenInput'
    | 'extractQuestionComment'
    | 'extractQuestionFeedback'
    | 'extractQuestionInfoBox'
    | 'extractQuestionScripts'
    | 'getAllInputNamesFromHtml'
    | 'getQuestionAttachmentsFromHtml'
    | 'getQuestionSequenceCheckFromHtml'
    | 'getValidationErrorFromHtml'
    | 'inputTextDirective'
    | 'loadLocalAnswersInHtml'
    | 'matchingDirective'
    | 'multiChoiceDirective'],
  Services['$qxSettingsDelegate']['areHandlersLoaded' | 'getHandlers'],
  Services['$qxSideMenu']['hideRightSideMenu'],
  Services['$qxSideMenuDelegate']['areNavHandlersLoaded' | 'getNavHandlers' | 'updateNavHandlers'],
  Services['$qxSite']['openInAppWithAutoLoginIfSameSite'],
  Services['$qxSitesManager'][
    'hasNoSites' | 'hasSites' | 'updateSiteInfoByUrl' | 'updateSiteToken'],
  Services['$qxSync']['createChild'],
  Services['$qxSyncBlock']['clearBlock'],
  Services['$qxText'][
    | 'addOrRemoveWWW'
    | 'buildMessage'
    | 'cleanTags'
    | 'countWords'
    | 'decodeHTML'
    | 'decodeHTMLEntities'
    | 'decodeURI'
    | 'decodeURIComponent'
    | 'escapeForRegex'
    | 'escapeHTML'
    | 'formatHtmlLines'
    | 'getLastFileWithoutParams'
    | 'getTextPluginfileUrl'
    | 'getUrlProtocol'
    | 'getUrlScheme'
    | 'getUsernameFromUrl'
    | 'hasHTMLTags'
    | 'hasUnicode'
    | 'hasUnicodeData'
    | 'parseJSON'
    | 'removeProtocolAndWWW'
    | 'removeSpecialCharactersForFiles'
    | 'replaceNewLines'
    | 'replacePluginfileUrls'
    | 'restorePluginfileUrls'
    | 's'
    | 'shortenText'
    | 'stripUnicode'
    | 'twoDigits'
    | 'ucFirst'],
  Services['$qxUser']['isUpdatePictureDisabled' | 'storeUser'],
  Services['$qxUserDelegate']['updateProfileHandlers'],
  Services['$qxUserProfileFieldsDelegate']['updateFieldHandlers'],
  Services['$qxUtil'][
    | 'allPromises'
    | 'basicLeftCompare'
    | 'closest'
    | 'copy'
    | 'copyProperties'
    | 'emptyArray'
    | 'emptyObject'
    | 'executeOrderedPromises'
    | 'extractDownloadableFilesFromHtml'
    | 'extractDownloadableFilesFromHtmlAsFakeFileObjects'
    | 'extractUrlParams'
    | 'extractUrlsFromCSS'
    | 'filterByRegexp'
    | 'filterEnabledSites'
    | 'fixPluginfileURL'
    | 'formatDuration'
    | 'formatPixelsSize'
    | 'formatTime'
    | 'formatTree'
    | 'formatURL'
    | 'getContentsOfElement'
    | 'getElementHeight'
    | 'getElementWidth'
    | 'getElementXY'
    | 'getMimeType'
    | 'indexOfRegexp'
    | 'isAbsoluteURL'
    | 'isDownloadableUrl'
    | 'isElementOutsideOfScreen'
    | 'isFalseOrZero'
    | 'isGravatarUrl'
    | 'isPluginFileUrl'
    | 'isThemeImageUrl'
    | 'isTrueOrOne'
    | 'isValidURL'
    | 'isWebServiceError'
    | 'mergeArraysWithoutDuplicates'
    | 'objectToArray'
    | 'objectToArrayOfObjects'
    | 'objectToKeyValueMap'
    | 'param'
    | 'promiseFails'
    | 'promiseWorks'
    | 'readableTimestamp'
    | 'readJSONFile'
    | 'removeElement'
    | 'removeElementFromHtml'
    | 'removeUrlParams'
    | 'replaceClassesInElement'
    | 'resolveObject'
    | 'restoreSourcesInHtml'
    | 'roundToDecimals'
    | 'sameAtKeyMissingIsBlank'
    | 'scrollToElement'
    | 'sumFileSizes'
    | 'timestamp'
    | 'unformatFloat'
    | 'uniqueArray'],
  Services['$qxWebWorkers']['isSupportedByDevice' | 'isSupportedInSite' | 'startWorker'],
  Services['$qxWS']['syncCall'],
  Services['$qxaCalendar']['getEventNotificationTime' | 'storeEventInLocalDb'],
  Services['$qxaCourseCompletionHandlers']['clearViewCompletionCache'],
  Services['$qxaFiles'][
    | 'invalidateMyFiles'
    | 'invalidateSiteFiles'
    | 'isDisabled'
    | 'isPrivateFilesDisabled'
    | 'isSiteFilesDisabled'
    | 'isUploadDisabled'],
  Services['$qxaFrontpage']['isDisabled'],
  Services['$qxaGradesHandlers']['clearViewGradesCache'],
  Services['$qxaMessages'][
    'getDiscussionEventName' | 'getDiscussions' | 'isSearchEnabled' | 'sortMessages'],
  Services['$qxaMessagesOffline']['hasMessages' | 'setMessageDeviceOffline'],
  Services['$qxaModAssignFeedbackDelegate']['hasPluginDraftData'],
  Services['$qxaModData']['invalidateEntriesData' | 'invalidateEntryData'],
  Services['$qxaModDataFieldsDelegate']['registerHandler'],
  Services['$qxaModGlossary']['invalidateCategories'],
  Services['$qxaModLessonOffline']['getLastQuestionPageAttempt'],
  Services['$qxaModResource']['getResourceHtml'],
  Services['$qxaModScorm']['getOrganizationToc'],
  Services['$qxaModWiki']['invalidatePage'],
  Services['$qxaNotesOffline'][
    | 'deleteNote'
    | 'getNote'
    | 'getNotesForUser'
    | 'getNotesWithPublishState'
    | 'hasNotesForCourse'
    | 'hasNotesForUser'
    | 'hasNotesWithPublishState'
    | 'saveNote'],
  Services['$qxaNotesSync']['syncNotesIfNeeded'],
  Services['$qxaParticipants']['isDisabled'],
  Services['$qxaPushNotifications']['isPluginEnabled'],

  // Of every synchroniser, prefetch handler and registry of an assignment's plug-ins:
  Services['$qxaMessagesSync']['isSyncing' | 'setSyncWarnings'],
  Services['$qxaModAssignFeedbackDelegate']['getPluginHandler'],
  Services['$qxaModAssignPrefetchHandler']['getDownloadingFilesEventNames' | 'getFileEventNames'],
]
