/*
 * Registers the lesson activity with the app by joining its services, stores, screens and links in
 * one definition.
 */
import { defineActivity } from '@/core/components/course/activity/define'
import { Lesson, qxaModLessonPasswordStore } from './lesson'
import { links, openGrade } from './links'
import { attemptsSchema, finishedInSyncSchema, LessonOffline, retakesSchema } from './sync/offline'
import { LessonPrefetch } from './prefetch'
import { LessonSync } from './sync/sync'

/** Pages of content and questions, whose answers decide which page comes next. */
export const lesson = defineActivity({
  type: 'lesson',
  services: {
    $qxaModLesson: Lesson,
    $qxaModLessonOffline: LessonOffline,
    $qxaModLessonPrefetchHandler: LessonPrefetch,
    $qxaModLessonSync: LessonSync,
  },
  stores: [
    retakesSchema,
    attemptsSchema,
    finishedInSyncSchema,
    { name: qxaModLessonPasswordStore, keyPath: 'id', holdsNoWork: true },
  ],
  screens: {
    // The screens are imported inside functions, so loading this definition does not load them as
    // well. A static import would tie their code to the start of the module.
    index: () => import('./screens/index.vue'),
    player: () => import('./screens/player.vue'),
    userretake: () => import('./screens/user-retake.vue'),
  },
  row: { extend: (row) => (row.class = '') },
  links,
  gradeLink: openGrade,
})
