import { brandPresets, type BrandPreset } from '@common/branding';
import { FileResponse, refuseUnless, type Paths } from '../handlers';

const sportSymbols: Record<string, string> = {
  Football: '<circle cx="60" cy="62" r="24" fill="#fff"/><path d="M60 50l12 9-5 14H53l-5-14z"/>',
  Rugby:
    '<ellipse cx="60" cy="62" rx="28" ry="18" fill="#fff" transform="rotate(-30 60 62)"/><path d="M48 69l24-14" stroke="#000" stroke-width="4"/>',
  Hockey:
    '<path d="M78 34L62 76q-6 14-18 6" fill="none" stroke="#fff" stroke-width="9" stroke-linecap="round"/><circle cx="80" cy="82" r="8" fill="#fff"/>',
  Other: '<path d="M60 34l8 18 20 2-15 13 5 20-18-11-18 11 5-20-15-13 20-2z" fill="#fff"/>',
};

/** Draws the default logos and covers of clubs, such as "greyLogoFootballActual.png". */
export function drawStockImage(fileName: string): FileResponse {
  const fileNamePattern = /^([a-zA-Z]+?)(Logo|BG)([A-Z][a-z]+)?Actual\.png$/;
  const [, colourName, kind, sport = ''] = fileNamePattern.exec(fileName) ?? [];
  const preset = brandPresets.find(({ logo }) => logo.endsWith(`/${colourName}LogoActual.png`));
  refuseUnless(preset, 'We can’t find this picture');
  const isCover = kind === 'BG';
  const image = isCover ? drawCover(preset) : drawLogo(preset, sport);
  return new FileResponse('image/svg+xml', image);
}

function drawCover({ bgColor, highlight }: BrandPreset): string {
  const background = `<rect width="800" height="300" fill="${bgColor}"/>`;
  const stripes = `<path d="M0 300L300 0h120L120 300zM480 300L780 0h40L520 300z" fill="${highlight}" opacity=".35"/>`;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 800 300">${background}${stripes}</svg>`;
}

function drawLogo({ bgColor, highlight }: BrandPreset, sport: string): string {
  const shield = `<path d="M60 4l48 14v44c0 30-22 46-48 56-26-10-48-26-48-56V18z" fill="${bgColor}" stroke="${highlight}" stroke-width="5"/>`;
  const symbol = sportSymbols[sport] ?? sportSymbols['Other'];
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 120 120">${shield}${symbol}</svg>`;
}

export const stockImagePaths: Paths = {
  'GET /brivel/brandGFX/': ({ subpath }) => drawStockImage(subpath),
};
