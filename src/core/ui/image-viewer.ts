import { modalController } from '@ionic/vue'
import QxImageViewer from './QxImageViewer.vue'
import type { ExternalContentOptions } from './external-content'

/** Shows an image on the whole window, where it can be enlarged and moved. */
export async function openImageViewer(
  address: string,
  content: ExternalContentOptions = {},
  description = '',
): Promise<void> {
  const modal = await modalController.create({
    component: QxImageViewer,
    componentProps: { address, content, description },
    cssClass: 'qx-image-viewer',
  })
  await modal.present()
}
