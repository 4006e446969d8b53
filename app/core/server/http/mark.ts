/** The app's mark, as browser tabs and bookmarks show it. */
export const appMark: string = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32" viewBox="0 0 24 24">
<defs><linearGradient id="g" x1="0" y1="0" x2="1" y2="1"><stop stop-color="#9333ea"/><stop offset="1" stop-color="#06b6d4"/></linearGradient></defs>
<rect x="1" y="1" width="22" height="22" rx="6.5" fill="url(#g)"/>
<path d="M7.5 7.5h9l-9 9h9" fill="none" stroke="#fff" stroke-width="2.6" stroke-linecap="round" stroke-linejoin="round"/>
</svg>
`;
