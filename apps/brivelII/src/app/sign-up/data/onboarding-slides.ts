import type { PageLink } from '@app/home/data/goto-page.service';

/** A slide of the tour. All texts are translation keys. */
export interface OnboardingSlide {
  /** The id under which the progress is stored. It can't contain a comma, because commas separate the stored ids. */
  label: string;
  title: string;
  /** This text may contain HTML. */
  text: string;
  /** The label of the button. Without it there is no button. */
  cta: string;
  /** The page that the button opens. */
  link: PageLink;
  /** The texts of a card that shows the same feature on other pages. */
  dashCTA: string;
  dashMessage: string;
  /** The name of the help page with more information. */
  helpCenter: string;
  image: string;
}

function createSlide(label: string, link: PageLink, helpCenter: string, imageName: string): OnboardingSlide {
  const textKey = (name: string) => `onboarding.${label}.${name}`;
  return {
    label,
    title: textKey('title'),
    text: textKey('text'),
    cta: textKey('cta'),
    link,
    dashCTA: textKey('dashCTA'),
    dashMessage: textKey('dashMessage'),
    helpCenter,
    image: `./assets/gfx/onboardingSlides/${imageName}PNG.png`,
  };
}

export const tutSlides: readonly OnboardingSlide[] = [
  createSlide('members', { funcName: 'addContact' }, 'members', 'Members'),
  createSlide('calendar', { funcName: 'addEvent', appPath: '/app/events' }, 'calendar', 'Calendar'),
  createSlide('availability', { appPath: '/app/events' }, 'availability', 'Availability'),
  createSlide('chats', { funcName: 'startChat', appPath: '/app/chats' }, 'chats', 'Chats'),
  createSlide('newsfeed', { funcName: 'newPost' }, 'newsfeed', 'Newsfeed'),
  createSlide(
    'payments',
    { funcName: 'brivelPay', appPath: '/app/payments' },
    'collectingPaymentswithPaymentAccounts',
    'Payments',
  ),
  createSlide('website', { appPath: '/app/website' }, 'website', 'Website'),
];

export const documentsSlide = createSlide(
  'clubdocuments',
  { funcName: 'clubDocuments' },
  '',
  'ClubDocuments',
);

export const brandingSlide = createSlide('branding', { funcName: 'appDesign' }, 'branding', 'CustomiseApp');
