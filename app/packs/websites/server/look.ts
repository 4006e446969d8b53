import { usualAccent, type Font, type Website } from '../shared/website.ts';

interface Typeface {
  headings: string;
  body: string;
  /** What the stylesheet service calls it, with its weights. */
  web?: string;
}
const system = 'system-ui, "Segoe UI", sans-serif';
const inter = 'Inter, system-ui, "Segoe UI", sans-serif';
const nunito = 'Nunito, system-ui, sans-serif';
export const FONTS: { readonly [font in Font]: Typeface } = {
  modern: { headings: inter, body: inter, web: 'Inter:wght@400;500;600;700;800' },
  classic: { headings: 'Georgia, "Times New Roman", serif', body: system },
  rounded: { headings: nunito, body: nunito, web: 'Nunito:wght@400;600;700;800' },
  system: { headings: system, body: system },
};

/** The text colour that reads better on the accent. */
export function onAccent(accent: string): string {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const value = Number.parseInt(accent.slice(at, at + 2), 16) / 255;
    return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  // Where black and white stand out equally.
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.179 ? '#111827' : '#ffffff';
}

export const accentOf = ({ theme }: Website): string => (/^#[\da-f]{6}$/i.test(theme.accent) ? theme.accent.toLowerCase() : usualAccent);

export function stylesheet(site: Website): string {
  const { headings, body } = FONTS[site.theme.font] ?? FONTS.modern;
  const accent = accentOf(site);
  return `:root{--accent:${accent};--on-accent:${onAccent(accent)};--headings:${headings};--body:${body}}\n${rules}`;
}

const rules = `*{box-sizing:border-box}
html{scroll-behavior:smooth;-webkit-text-size-adjust:100%}
body{margin:0;font:400 17px/1.6 var(--body);color:#1f2937;background:#fff;overflow-wrap:break-word}
h1,h2,h3{font-family:var(--headings);line-height:1.2;color:#111827;margin:0 0 .6em;text-wrap:balance}
h1{font-size:clamp(2rem,6vw,3.2rem);letter-spacing:-.02em}
h2{font-size:clamp(1.45rem,4vw,2rem);letter-spacing:-.01em}
h3{font-size:1.15rem}
p,ul,dl{margin:0 0 1em}
a{color:inherit;text-decoration-color:var(--accent);text-decoration-thickness:2px;text-underline-offset:3px}
img{max-width:100%;display:block}
[hidden],.hp{display:none!important}
:focus-visible{outline:3px solid color-mix(in srgb,var(--accent) 50%,#111827);outline-offset:2px}
.wrap{max-width:1080px;margin:0 auto;padding:0 20px}
.skip{position:absolute;left:-999px}
.skip:focus{left:12px;top:12px;background:#fff;padding:8px 12px;z-index:3}
.sr{position:absolute;width:1px;height:1px;overflow:hidden;clip-path:inset(50%)}
.site-head{position:sticky;top:0;z-index:2;background:#fff;border-bottom:1px solid #e5e7eb}
.site-head .wrap{display:flex;align-items:center;gap:20px;min-height:64px}
.brand{font:700 1.1rem/1.2 var(--headings);text-decoration:none;margin-right:auto;padding:10px 0}
.site-head nav{display:flex;gap:4px;flex-wrap:wrap;justify-content:flex-end}
.site-head nav a{text-decoration:none;padding:9px 12px;border-radius:8px}
.site-head nav a:hover{background:#f3f4f6}
.site-head nav a[aria-current]{font-weight:600;box-shadow:inset 0 -2px var(--accent);border-radius:0}
.menu{display:none;flex:none;font:inherit;background:none;border:1px solid #d1d5db;border-radius:8px;padding:9px 14px;cursor:pointer}
.band{padding:clamp(40px,7vw,72px) 0}
.band:not(.soft)+.band:not(.soft){padding-top:0}
.wrap>h2:not(:first-child){margin-top:1.3em}
.wrap>.tag{margin-bottom:14px}
.soft{background:#f6f7f9;background:color-mix(in srgb,var(--accent) 6%,#fff)}
.lead{font-size:1.15rem;color:#4b5563;max-width:44em;white-space:pre-line}
.prose{max-width:44em}
.muted,small{color:#5d6472}
.beside{display:grid;gap:32px;grid-template-columns:3fr 2fr;align-items:start}
.beside>:only-child{grid-column:1/-1}
.beside>*{min-width:0}
.wide{width:100%;max-height:520px;object-fit:cover;border-radius:16px;margin-top:28px}
.beside img,.person img{border-radius:14px}
.button,form button{display:inline-block;overflow-wrap:anywhere;font:600 1rem/1.2 var(--body);color:var(--on-accent);background:var(--accent);border:0;border-radius:10px;padding:14px 22px;text-decoration:none;cursor:pointer}
.button:hover,form button:hover{filter:brightness(.94)}
form button:disabled{opacity:.6}
.photos{display:grid;gap:12px;grid-template-columns:repeat(auto-fill,minmax(210px,1fr))}
.photo{padding:0;border:0;background:none;cursor:zoom-in;border-radius:12px;overflow:hidden}
.photo img{width:100%;height:100%;aspect-ratio:4/3;object-fit:cover}
.photos.first{grid-template-columns:2fr 1fr;margin-bottom:28px}
.photos.first>:first-child{grid-row:span 2}
.photos.first>:first-child:nth-last-child(-n+2){grid-column:1/-1;grid-row:auto}
.photos.first>:first-child img{aspect-ratio:auto;max-height:620px}
.cards,.people,.boxes{display:grid;gap:20px;grid-template-columns:repeat(auto-fill,minmax(min(100%,270px),1fr));margin-bottom:1em}
.card{position:relative;display:flex;flex-direction:column;border:1px solid #e5e7eb;border-radius:14px;overflow:hidden;background:#fff;text-decoration:none}
a.card:hover{border-color:var(--accent)}
.card>img,.no-photo{width:100%;aspect-ratio:3/2;object-fit:cover;background:#eef0f3}
.card>.tag{position:absolute;top:12px;left:12px}
.card>[hidden]+.tag{position:static;margin:16px 16px 0}
.card-text{display:flex;flex-direction:column;gap:4px;padding:16px}
.price,.large{font-size:1.35rem}
.tag{display:inline-block;background:#111827;color:#fff;border-radius:99px;padding:3px 11px;font-size:.8rem;font-weight:600;align-self:start}
.tag.success{background:#166534}
.person b,.person .muted{display:block}
.person p{white-space:pre-line}
.person img{width:100%;aspect-ratio:1;object-fit:cover;margin-bottom:12px}
.box{border:1px solid #e5e7eb;border-radius:14px;padding:18px;background:#fff;overflow-wrap:anywhere}
.box>b{display:block;margin-bottom:4px}
.box :last-child{margin-bottom:0}
.note{border-left:3px solid var(--accent);padding:2px 0 2px 16px;margin-bottom:20px}
.days{list-style:none;padding:0}
.day{display:flex;gap:18px;align-items:center;padding:14px 0;border-top:1px solid #e5e7eb}
.day-text{display:flex;flex-direction:column;margin-right:auto}
.day>a{flex:none}
.day.off .day-text{text-decoration:line-through;color:#5d6472}
.date{display:flex;flex-direction:column;align-items:center;min-width:56px;font-size:.8rem;line-height:1.25;color:#5d6472}
.date b{font-size:1.45rem;color:#111827}
details{border-top:1px solid #e5e7eb;padding:14px 0;max-width:44em}
summary{cursor:pointer;font-weight:600}
details .prose{padding-top:10px}
.facts{display:flex;flex-wrap:wrap;gap:14px 34px}
.facts>div{display:flex;flex-direction:column}
.facts dt{font-size:.85rem;color:#5d6472}
.facts dd{margin:0;font-weight:700;font-size:1.15rem}
.channel{margin-bottom:28px}
form{max-width:640px}
.row{margin-bottom:16px}
.halves{display:grid;gap:16px;grid-template-columns:1fr 1fr;align-items:end}
.halves>:only-child{grid-column:1/-1}
label>span{display:block;font-weight:500;margin-bottom:5px}
input,select,textarea{width:100%;font:inherit;color:inherit;background:#fff;border:1px solid #9ca3af;border-radius:9px;padding:11px 12px}
select{height:calc(1.6em + 24px)}
[aria-invalid=true]{border-color:#b91c1c}
.status{margin:14px 0 0;font-weight:500}
.builder-note{background:#fff7d6;color:#5c4400;border-radius:9px;padding:10px 14px;font-size:.95rem}
.viewer{position:fixed;inset:0;z-index:9;background:rgba(0,0,0,.9);color:#fff;display:flex;flex-direction:column;align-items:center;justify-content:center;gap:14px;padding:20px}
.viewer img{max-height:84vh;object-fit:contain}
.viewer button{position:absolute;top:14px;right:14px;font:600 1rem/1 var(--body);color:#111827;background:#fff;border:0;border-radius:99px;padding:12px 18px;cursor:pointer}
.site-foot{border-top:1px solid #e5e7eb;padding:32px 0;color:#4b5563}
.site-foot ul{display:flex;flex-wrap:wrap;gap:18px;list-style:none;padding:0;margin:12px 0 0}
@media (max-width:720px){
.scripted .menu{display:block}
.site-head .wrap{flex-wrap:wrap}
.brand{overflow-wrap:anywhere}
.scripted .brand{flex:1}
.scripted .site-head nav{display:none;width:100%;flex-direction:column;padding-bottom:12px}
.scripted .site-head nav.open{display:flex}
.beside,.halves{grid-template-columns:1fr}
}
@media (prefers-reduced-motion:reduce){html{scroll-behavior:auto}}
`;
