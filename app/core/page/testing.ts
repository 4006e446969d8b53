import page from '/index.html?raw';
import './ground.ts';
import './style/index.css';

/** Puts the app's own frame into a test's page, as it stands before any feature has filled it. */
export function openFrame(): void {
  const read = new DOMParser().parseFromString(page, 'text/html');
  for (const script of read.querySelectorAll('script')) script.remove();
  document.body.replaceChildren(...read.body.childNodes);
}
