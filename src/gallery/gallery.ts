/*
 * Turns the components in `groups/` into gallery pages by file name, and registers the screens
 * that show them as a module for `boot`.
 */
import type { Component } from 'vue'
import type { Module } from '@/kernel/module'

/**
 * Each value is a function that imports its component when called. './groups/menu.vue' ends up as
 * 'menu'.
 */
const files = import.meta.glob<{ default: Component }>('./groups/*.vue')

/** The pages of the gallery by name. */
export const groups = Object.fromEntries(
  Object.entries(files).map(([path, load]) => [path.replace(/^.*\/|\.vue$/g, ''), load]),
)

export const gallery: Module = {
  name: 'gallery',
  configure(qx) {
    qx.$qxNavigation.states.add(
      { name: 'gallery', path: '/gallery' },
      { name: 'gallery.index', path: '/index', screen: () => import('./screens/index.vue') },
      { name: 'gallery.group', path: '/group', screen: () => import('./screens/group.vue') },
      { name: 'gallery.plants', path: '/plants', screen: () => import('./screens/plants.vue') },
      { name: 'gallery.plant', path: '/plant', screen: () => import('./screens/plant.vue') },
    )
  },
}
