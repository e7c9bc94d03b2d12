import type { Module } from '@/kernel/module'
import { core } from '@/core'
import { emulator } from '@/core/components/emulator'
import { login } from '@/core/components/login'

/** Everything that the application is made of. */
export const modules: Module[] = [core, emulator, login]
