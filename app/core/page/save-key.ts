/** Enter with Control or Command saves the text that is being typed: it presses the filled button of its dialog or form. */
document.addEventListener('keydown', (press) => {
  const { key, ctrlKey, metaKey, defaultPrevented, target } = press;
  if (key !== 'Enter' || !(ctrlKey || metaKey) || defaultPrevented || !(target instanceof HTMLTextAreaElement)) return;
  const save = target.closest('dialog, .editing')?.querySelector<HTMLElement>('.btn.primary');
  if (!save) return;
  press.preventDefault();
  save.click();
});

/** Enter in a line marked `data-enter` presses the button at its end. Dialogs do so in each of their lines. */
document.addEventListener('keydown', (press) => {
  const line = press.target;
  if (press.key !== 'Enter' || press.defaultPrevented || !(line instanceof HTMLInputElement) || line.dataset['enter'] === undefined) return;
  if (!line.closest('dialog')) line.closest('.field')?.querySelector<HTMLElement>('.btn:not(.icon)')?.click();
});
