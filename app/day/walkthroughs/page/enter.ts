/**
 * Enter in a line of a walkthrough presses the filled button at the step's foot, as it does in dialogs: not in a search, nor
 * beside a longer text, and not where the line has a button of its own. The one beside a password only tells where to get it.
 */
document.addEventListener('keydown', (press) => {
  const line = press.target;
  if (press.key !== 'Enter' || !(line instanceof HTMLInputElement) || line.closest('dialog, form, [data-enter]')) return;
  const card = line.closest('.wiz-card');
  const own = line.type !== 'password' && line.closest('.field')?.querySelector('.btn');
  if (!card || own || card.querySelector('textarea, [contenteditable]')) return;
  if (/^(?:search|checkbox|radio|range|color|file)$/.test(line.type)) return;
  // What the line does with its value comes first, and may draw the step anew.
  setTimeout(() => {
    const filled = [...document.querySelectorAll<HTMLElement>('.wiz-nav .btn.primary')].find((one) => one.checkVisibility());
    if (!press.defaultPrevented) filled?.click();
  });
});
