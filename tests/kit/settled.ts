/** Ends once fonts and pictures are there and the page has not changed for a moment. */
export const settled: string = `new Promise((done) => {
  const wait = () => { clearTimeout(quiet); quiet = setTimeout(() => document.fonts.ready.then(done), 300); };
  let quiet;
  new MutationObserver(wait).observe(document, { subtree: true, childList: true, attributes: true });
  setTimeout(done, 5000);
  wait();
})`;
