const insert = (text: string): boolean => document.execCommand('insertText', false, text);
let inserts = false;

/** A browser whose own language is English drops the comma of "2,5" from a number field, which leaves 25. It takes the point. */
document.addEventListener('beforeinput', (typed) => {
  const field = typed.target;
  if (inserts || typed.data !== ',' || !(field instanceof HTMLInputElement) || field.type !== 'number') return;
  typed.preventDefault();
  let isTaken = false;
  const note = (): boolean => (isTaken = true);
  inserts = true;
  field.addEventListener('input', note);
  insert(',');
  if (!isTaken) insert('.');
  field.removeEventListener('input', note);
  inserts = false;
});
