/*
 * Joins the seed data and the functions of chats.
 */
import type { Activity } from '../activity.ts'
import { seedChats } from './content.ts'
import { chatFunctions } from './functions.ts'

export const chat: Activity = { type: 'chat', seed: seedChats, functions: chatFunctions }
