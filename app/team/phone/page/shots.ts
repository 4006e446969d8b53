import type { Shot } from '#core/page/shot.ts';

export const shots: Shot[] = [
  { name: 'mobile-log', call: ['goPanel', 'company-hub'] },
  { name: 'sign-in-code', call: ['_epSignInQr', 'https://quill.example/go/open-house', 'Harbor View open house'] },
];
