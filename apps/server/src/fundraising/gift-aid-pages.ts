/*
 * Looks up a fixed information page by the part of the path that follows the prefix, and renders
 * it with the shared notice above its lines. The texts live in one map, so a new page needs only a
 * new entry there, not a new route.
 */
import { refuseUnless, type Paths } from '../handlers';
import { externalPage } from './outside-page';

const ABOUT_AGENCY = 'The local server stands in for the agency that claims Gift Aid.';

/** The information pages of the agency that claims Gift Aid. */
const agencyPages = new Map<string, [title: string, ...lines: string[]]>([
  ['login', ['Charity login', 'This is where your club’s treasurer would sign in to see its claims.']],
  [
    'about',
    [
      'What Gift Aid does',
      'If you pay tax in the UK, charities and community amateur sports clubs can claim an extra 25p for every £1 you donate.',
    ],
  ],
  [
    'terms',
    [
      'Terms',
      'The agency claims Gift Aid on your donations for you, until you cancel your authorisation.',
      'If your tax is less than the Gift Aid claimed, you have to pay the difference. You can cancel at any time.',
    ],
  ],
  [
    'privacy',
    [
      'Privacy policy',
      'The agency receives your name, your address and the amount of each donation. It only shares them with the tax office.',
    ],
  ],
  [
    'contact',
    [
      'Contact',
      'Please contact us if you want to cancel your authorisation, move house or no longer pay enough tax.',
    ],
  ],
]);

export const giftAidPages: Paths = {
  'GET /outside/gift-aid/': ({ subpath }) => {
    const page = agencyPages.get(subpath);
    // An unknown subpath gives undefined, so it has to be refused here, before the next line
    // destructures the entry. The first string becomes the title and the rest become the lines of
    // the page.
    refuseUnless(page, 'We can’t find this page');
    const [title, ...lines] = page;
    return externalPage(title, ABOUT_AGENCY, lines);
  },
};
