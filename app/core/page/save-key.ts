/**
 * Enter with Control or Command saves the text that is being typed: it presses the filled button of its dialog or form, or
 * the last button beside a text that is marked `data-enter`.
 */
document.addEventListener('keydown', (press) => {
  const { key, ctrlKey, metaKey, defaultPrevented, target } = press;
  if (key !== 'Enter' || !(ctrlKey || metaKey) || defaultPrevented || !(target instanceof HTMLTextAreaElement)) return;
  const beside = target.dataset['enter'] === undefined ? [] : target.closest('.field')?.querySelectorAll<HTMLElement>('.btn');
  const save = [...(beside ?? [])].at(-1) ?? target.closest('dialog, .editing')?.querySelector<HTMLElement>('.btn.primary');
  if (!save) return;
  press.preventDefault();
  save.click();
});

/**
 * Enter in a line marked `data-enter` presses the button at its end, and in a line of a part that is marked so the part's
 * first button. Dialogs do so in each of their lines.
 */
document.addEventListener('keydown', (press) => {
  const line = press.target;
  if (press.key !== 'Enter' || press.defaultPrevented || !(line instanceof HTMLInputElement) || line.closest('dialog')) return;
  const own = line.dataset['enter'] === undefined ? line.closest('[data-enter]') : line.closest('.field');
  const button = own?.querySelector<HTMLElement>('.btn:not(.icon)');
  if (!button) return;
  // Else the same press would answer the question that the button asks.
  press.preventDefault();
  button.click();
});
