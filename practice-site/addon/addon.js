/** What the college adds to the application; `$ADDONPATH$` becomes the address of this folder. */
export default {
  name: 'qx.addons.local_oakfield_pondwatch',
}
