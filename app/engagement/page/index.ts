import './relationship/section.ts';
