/** Makes the composer's drawer wide, or as wide as it was. */
export function _composeGoBig(): void {
  const drawer = document.getElementById('inbComposeOverlay');
  if (!drawer) return;
  const isBig = drawer.dataset['big'] !== '1';
  drawer.dataset['big'] = isBig ? '1' : '0';
  drawer.style.width = isBig ? 'min(calc(100vw - 340px), 1500px)' : 'min(560px,92vw)';
  const editor = document.getElementById('inbCmpBody2');
  if (editor) Object.assign(editor.style, isBig ? { minHeight: '48vh', maxHeight: '62vh' } : { minHeight: '170px', maxHeight: '340px' });
  const toggle = document.getElementById('zvGoBigBtn');
  if (toggle) toggle.textContent = isBig ? 'Shrink' : 'GO BIG!';
}
