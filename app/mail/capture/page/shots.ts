import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'clips', call: ['goPanel', 'clips'] },
  {
    name: 'capture',
    call: [
      '_captureOpen',
      { text: 'Ann Lee\nBuyer, Marsvik Seafood\nann@marsvikseafood.example', sourceTitle: 'A signature', autoExtract: true },
    ],
  },
];
