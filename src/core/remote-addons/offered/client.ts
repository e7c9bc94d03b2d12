// The public API that remote add-ons import as "kelvra-client". Keep these names stable.

export { useView } from '@/kernel/navigation/view'
export { useServices } from '@/kernel/vue'
export { default as QxEmptyBox } from '@/core/ui/panels/QxEmptyBox.vue'
export { default as QxFormatText } from '@/core/ui/format-text/QxFormatText.vue'
export { default as QxLoading } from '@/core/ui/page/QxLoading.vue'
export { default as QxPage } from '@/core/ui/page/QxPage.vue'
