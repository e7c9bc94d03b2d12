import type { Module } from '@/kernel/module'
import { remoteStyles } from '@/addons/remotestyles'
import { core } from '@/core'
import { remoteAddons } from '@/core/remote-addons'
import { contentLinks } from '@/core/components/contentlinks'
import { emulator } from '@/core/components/emulator'
import { login } from '@/core/components/login'
import { settings } from '@/core/components/settings'
import { sideMenu } from '@/core/components/sidemenu'
import { textViewer } from '@/core/components/textviewer'

/** Everything that the application is made of. */
export const modules: Module[] = [
  ...core,
  emulator,
  login,
  contentLinks,
  sideMenu,
  settings,
  textViewer,
  remoteAddons,
  remoteStyles,
]
