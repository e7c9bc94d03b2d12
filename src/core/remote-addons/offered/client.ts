// What add-ons of sites can import from "kelvra-client", beside "vue". They rely on these names.

export { useView } from '@/kernel/navigation/view'
export { useServices } from '@/kernel/vue'
export { default as QxEmptyBox } from '@/core/ui/QxEmptyBox.vue'
export { default as QxFormatText } from '@/core/ui/QxFormatText.vue'
export { default as QxLoading } from '@/core/ui/QxLoading.vue'
export { default as QxPage } from '@/core/ui/QxPage.vue'
