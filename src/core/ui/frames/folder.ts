// The script of `qx-content/folder.html`, which shows a page of a downloaded package.
import { showPage, startWrapper } from './wrapper'

startWrapper(({ page }) => page && showPage(page))
