/**
 * While Japanese, Chinese or Korean words are put together, keys belong to that: Enter takes the offered word, and neither
 * sends, saves nor closes anything. Nobody else hears them.
 */
addEventListener('keydown', (press) => press.isComposing && press.stopImmediatePropagation(), { capture: true });
