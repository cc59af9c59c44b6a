/*
 * Turns the name of a picture into SVG markup. The prefix of the name picks the source: a fixed
 * table of signs for sponsors, a club's branding for grounds, and the chat photos for other names.
 * The helpers keep no state, so a ground gets the colours that the club has at that moment.
 */
import { drawChatPhoto } from '../chats/photos';
import type { World } from '../world';

/** Draws the pictures of the demo’s websites, such as "ground-tern", "court" or "sponsor-bakery". */
export function drawNewsPicture(world: World, name: string): string | undefined {
  // The pattern must match the whole name, and `\w` includes no hyphen: `sponsor-bakery` gives
  // `bakery`, but `sponsor-a-b` gives nothing and goes on to the chat photos.
  const [, sponsor] = /^sponsor-(\w+)$/.exec(name) ?? [];
  // An unknown sponsor ends here with undefined, without trying the chat photos.
  if (sponsor) return drawSponsorLogo(sponsor);

  const [, clubCode = ''] = /^ground-(\w+)$/.exec(name) ?? [];
  const branding = world.clubs.get(clubCode)?.branding;
  // A ground whose club is unknown or has no branding is passed on under its full name, prefix
  // included. The empty strings keep the word "undefined" out of the markup.
  return branding ? drawGround(branding.bgColor ?? '', branding.highlight ?? '') : drawChatPhoto(name);
}

/**
 * `first` fills the stand and `second` the strip along its top; all other colours are fixed. Later
 * shapes cover earlier ones, so their order matters.
 */
function drawGround(first: string, second: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 780 420" preserveAspectRatio="xMidYMid slice"><defs><linearGradient id="s" x2="0" y2="1"><stop stop-color="#7fb7d9"/><stop offset="1" stop-color="#fbe3c6"/></linearGradient></defs><path fill="url(#s)" d="M0 0h780v240H0z"/><circle cx="590" cy="150" r="42" fill="#fff3d6"/><path d="M0 186c90-34 160-8 240-22s140-30 250-6 190 4 290-12v100H0z" fill="#7fa08e"/><path d="M0 212c120-20 210 6 330-4s240-22 450-4v60H0z" fill="#4f7a66"/><g fill="#23373a"><path d="M86 214V70h6v144zM688 214V70h6v144z"/><path d="M66 52h46v24H66zM668 52h46v24h-46z"/></g><g fill="#fff7d9"><circle cx="76" cy="64" r="6"/><circle cx="89" cy="64" r="6"/><circle cx="102" cy="64" r="6"/><circle cx="678" cy="64" r="6"/><circle cx="691" cy="64" r="6"/><circle cx="704" cy="64" r="6"/></g><path d="M150 220v-58l190-18v76z" fill="${first}"/><path d="M144 164l202-22v12l-202 20z" fill="${second}"/><path d="M160 196h170M160 208h170" stroke="#000" stroke-opacity=".25" stroke-width="5"/><path d="M0 220h780v200H0z" fill="#3d8a55"/><g fill="#4a9a62"><path d="M120 220h80L60 420H-90zM290 220h80l-20 200H190zM460 220h80l90 200H480zM620 220h90l220 200H760z"/></g><g fill="none" stroke="#f3f7ee" stroke-width="4"><path d="M-10 250h800M250 250l-50 90h400l-58-90"/><path d="M330 250l-16 34h172l-18-34"/></g><g fill="none" stroke="#fff" stroke-width="6"><path d="M340 250v-52h120v52"/></g><path d="M340 210h120M340 222h120M340 236h120M358 198v52M376 198v52M394 198v52M412 198v52M430 198v52M446 198v52" stroke="#fff" stroke-opacity=".5" stroke-width="1.5"/><circle cx="400" cy="322" r="11" fill="#fff" stroke="#23373a" stroke-width="2.5"/><ellipse cx="402" cy="336" rx="14" ry="3.5" fill="#1f5a36" opacity=".6"/></svg>`;
}

const sponsorSigns: Record<string, [backgroundColour: string, textColour: string, name: string]> = {
  bakery: ['#f4e3c8', '#7a4a21', 'Marsh Lane Bakery'],
  cycles: ['#14503f', '#ffffff', 'Heron Cycles'],
  boats: ['#dcecf5', '#1c4c70', 'Creek Boatyard'],
};

/** Draws the logo of a demo sponsor. */
function drawSponsorLogo(sponsor: string): string | undefined {
  // Names such as `constructor` also match `\w+`, so inherited properties must not count as signs.
  const sign = Object.hasOwn(sponsorSigns, sponsor) ? sponsorSigns[sponsor] : undefined;
  if (!sign) return undefined;

  const [backgroundColour, textColour, name] = sign;
  const words = name.split(' ');
  // The last word gets its own line: "Marsh Lane Bakery" becomes "Marsh Lane" above "Bakery". A
  // name of one word would leave the first line empty.
  const firstLine = words.slice(0, -1).join(' ');
  const lastWord = words.at(-1);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 120"><path d="M0 0h160v120H0z" fill="${backgroundColour}"/><g fill="${textColour}" font-family="Georgia, serif" font-size="22" font-weight="700" text-anchor="middle"><text x="80" y="58">${firstLine}</text><text x="80" y="84">${lastWord}</text></g><path d="M40 98h80" stroke="${textColour}" stroke-width="3"/></svg>`;
}
