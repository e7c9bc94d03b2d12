import type { Module } from '@/kernel/module'
import { badges } from '@/addons/badges'
import { calendar } from '@/addons/calendar'
import { competency } from '@/addons/competency'
import { courseCompletion } from '@/addons/coursecompletion'
import { files } from '@/addons/files'
import { frontpage } from '@/addons/frontpage'
import { gradesAddon } from '@/addons/grades'
import { messages } from '@/addons/messages'
import { myOverview } from '@/addons/myoverview'
import { messageOutputs } from '@/addons/messageoutput'
import { notifications } from '@/addons/notifications'
import { notes } from '@/addons/notes'
import { participants } from '@/addons/participants'
import { userProfileFields } from '@/addons/userprofilefield'
import { assign } from '@/addons/mod/assign'
import { book } from '@/addons/mod/book'
import { chat } from '@/addons/mod/chat'
import { choice } from '@/addons/mod/choice'
import { folder } from '@/addons/mod/folder'
import { data } from '@/addons/mod/data'
import { feedback } from '@/addons/mod/feedback'
import { forum } from '@/addons/mod/forum'
import { glossary } from '@/addons/mod/glossary'
import { imscp } from '@/addons/mod/imscp'
import { label } from '@/addons/mod/label'
import { lti } from '@/addons/mod/lti'
import { lesson } from '@/addons/mod/lesson'
import { page } from '@/addons/mod/page'
import { quiz } from '@/addons/mod/quiz'
import { resource } from '@/addons/mod/resource'
import { scorm } from '@/addons/mod/scorm'
import { survey } from '@/addons/mod/survey'
import { url } from '@/addons/mod/url'
import { wiki } from '@/addons/mod/wiki'
import { pushNotifications } from '@/addons/pushnotifications'
import { questionBehaviours } from '@/addons/qbehaviour'
import { questionTypes } from '@/addons/qtype'
import { remoteStyles } from '@/addons/remotestyles'
import { core } from '@/core'
import { remoteAddons } from '@/core/remote-addons'
import { comments } from '@/core/components/comments'
import { contentLinks } from '@/core/components/contentlinks'
import { course } from '@/core/components/course'
import { courses } from '@/core/components/courses'
import { emulator } from '@/core/components/emulator'
import { fileUploader } from '@/core/components/fileuploader'
import { grades } from '@/core/components/grades'
import { login } from '@/core/components/login'
import { question } from '@/core/components/question'
import { settings } from '@/core/components/settings'
import { sharedFiles } from '@/core/components/sharedfiles'
import { sideMenu } from '@/core/components/sidemenu'
import { textViewer } from '@/core/components/textviewer'
import { user } from '@/core/components/user'
import { offeredConstants } from '@/offered/by-name'

/** Everything that the application is made of. */
export const modules: Module[] = [
  ...core,
  emulator,
  login,
  contentLinks,
  sideMenu,
  settings,
  textViewer,
  fileUploader,
  sharedFiles,
  user,
  course,
  courses,
  frontpage,
  myOverview,
  calendar,
  files,
  grades,
  comments,
  gradesAddon,
  participants,
  courseCompletion,
  notes,
  badges,
  competency,
  pushNotifications,
  messages,
  notifications,
  ...messageOutputs,
  ...userProfileFields,
  question,
  ...questionTypes,
  ...questionBehaviours,
  assign,
  book,
  chat,
  choice,
  data,
  folder,
  feedback,
  forum,
  glossary,
  imscp,
  label,
  lti,
  lesson,
  page,
  quiz,
  resource,
  scorm,
  survey,
  url,
  wiki,
  offeredConstants,
  remoteAddons,
  remoteStyles,
]
