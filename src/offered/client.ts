// The public API that remote add-ons import as "kelvra-client". Keep these names stable.

import { defineAsyncComponent } from 'vue'

export { useView } from '@/kernel/navigation/view'
export { useServices } from '@/kernel/vue'
export { useModuleScreen } from '@/core/components/course/module-downloads'
export { default as QxAttachments } from '@/core/components/fileuploader/ui/QxAttachments.vue'
export { default as QxSitePicker } from '@/core/ui/accounts/QxSitePicker.vue'
export { default as QxMultipleSelect } from '@/core/ui/controls/QxMultipleSelect.vue'
export { default as QxSearchbox } from '@/core/ui/controls/QxSearchbox.vue'
export { default as QxShowPassword } from '@/core/ui/controls/QxShowPassword.vue'
export { default as QxRichTextEditor } from '@/core/ui/editor/QxRichTextEditor.vue'
export { default as QxExternalImage } from '@/core/ui/external-content/QxExternalImage.vue'
export { default as QxFile } from '@/core/ui/files/QxFile.vue'
export { default as QxLocalFile } from '@/core/ui/files/QxLocalFile.vue'
export { default as QxFormatText } from '@/core/ui/format-text/QxFormatText.vue'
export * from '@/core/ui/forms'
export { default as QxIframe } from '@/core/ui/frames/QxFrame.vue'
export { default as QxLink } from '@/core/ui/links/QxLink.vue'
export { default as QxContextMenu } from '@/core/ui/menus/QxContextMenu.vue'
export { default as QxContextMenuItem } from '@/core/ui/menus/QxContextMenuItem.vue'
export { default as QxNavButtons } from '@/core/ui/navigation/QxNavButtons.vue'
export { default as QxNavigationBar } from '@/core/ui/navigation/QxNavigationBar.vue'
export { default as QxLoading } from '@/core/ui/page/QxLoading.vue'
export { default as QxPage } from '@/core/ui/page/QxPage.vue'
export { stateClass as qxStateClass } from '@/core/ui/page/state-class'
export { default as QxEmptyBox } from '@/core/ui/panels/QxEmptyBox.vue'
export { default as QxSplitView } from '@/core/ui/split-view/QxSplitView.vue'
export { default as QxSplitViewLink } from '@/core/ui/split-view/QxSplitViewLink.vue'
export { default as QxChrono } from '@/core/ui/status/QxChrono.vue'
export { default as QxCompletion } from '@/core/ui/status/QxCompletion.vue'
export { default as QxProgressBar } from '@/core/ui/status/QxProgressBar.vue'
export { default as QxTimer } from '@/core/ui/status/QxTimer.vue'

/**
 * Unlike the static exports above, the viewer is loaded when it is first rendered, so an add-on
 * that never shows an image does not wait for its code. Vue unwraps the module's default export
 * and keeps the loaded component, so later uses do not load it again. With no loading or error
 * component given, nothing is displayed until the import resolves, nor if it fails. Within a
 * `Suspense`, the parent waits for it instead. A static import of the same file elsewhere in the
 * bundle would undo the separate loading.
 */
export const QxImageViewer = defineAsyncComponent(
  () => import('@/core/ui/image-viewer/QxImageViewer.vue'),
)
