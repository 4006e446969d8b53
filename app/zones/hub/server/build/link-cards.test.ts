import { expect, test } from 'vitest';
import { _collect, previewIn } from './link-cards.ts';

test('a link gets the first picture that its page offers, also a video that the zone can’t play', async () => {
  const [played, short, story] = ['https://youtu.be/abcdefg', 'https://youtube.com/shorts/abcdefg', 'https://quill.example/story'];
  const rows = [{ url: played }, { url: short }, { url: story, image: 'own.png' }, { label: 'No address' }];
  expect(
    _collect([
      { kind: 'links', rows },
      { kind: 'docs', rows },
    ]),
  ).toEqual([{ url: short }]);
  const head =
    '<meta property="og:image" content="/cold.png"><meta property="og:image" content="/next-story.png"><meta property="og:description" content=""><meta name="description" content="Cold &amp; dry">';
  expect(await previewIn(head, story)).toEqual({ image: 'https://quill.example/cold.png', blurb: 'Cold & dry' });
});
