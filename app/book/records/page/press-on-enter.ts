/** Enter in a field of the dialog presses its button; the dialog stays until that has worked. */
export function pressOnEnter(dialog: HTMLElement, buttonId: string): void {
  dialog.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter' || !(press.target instanceof HTMLInputElement)) return;
    press.preventDefault();
    document.getElementById(buttonId)?.click();
  });
}
