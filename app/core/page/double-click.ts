/** How many clicks the last one made up with those right before it. */
let clicks = 0;
addEventListener('click', ({ detail }) => void (clicks = detail), { capture: true });

/** Whether the last click was the second half of a double click. What the first half asked, nobody has read by then, so it is no yes. */
export const isDoubleClick = (): boolean => clicks > 1;
