import { refuseUnless, type Paths } from '../handlers';
import { outsidePage } from './outside-page';

const stands = 'The local server stands in for the agency that claims Gift Aid.';

/** The information pages of the agency that claims Gift Aid. */
const pages = new Map<string, [title: string, ...lines: string[]]>([
  ['login', ['Charity login', 'Here your club’s treasurer would sign in and see its claims.']],
  [
    'about',
    [
      'What Gift Aid does',
      'For each pound that somebody gives who pays tax in the United Kingdom, a charity or a community amateur sports club can claim 25p.',
    ],
  ],
  [
    'terms',
    [
      'Terms',
      'The agency claims Gift Aid on your donations in your name, for as long as your authorisation holds.',
      'You pay the difference if more is claimed than you pay in tax. You can end the authorisation at any time.',
    ],
  ],
  [
    'privacy',
    [
      'Privacy policy',
      'The agency gets your name, your address and the sum of each donation, and passes them on to the tax office only.',
    ],
  ],
  [
    'contact',
    ['Contact', 'Write here if you cancel your authorisation, move house or no longer pay enough tax.'],
  ],
]);

export const giftAidPages: Paths = {
  'GET /outside/gift-aid/': ({ subpath }) => {
    const page = pages.get(subpath);
    refuseUnless(page, 'We can’t find this page');
    const [title, ...lines] = page;
    return outsidePage(title, stands, lines);
  },
};
