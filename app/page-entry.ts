import './features.page.ts';
