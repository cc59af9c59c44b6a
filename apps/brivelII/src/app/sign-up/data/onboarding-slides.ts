import type { PageLink } from '@app/home/data/goto-page.service';

/** What a tour of the app says about one thing that a club can do. Its texts are keys of the dictionary. */
export interface OnboardingSlide {
  /** The unit of progress. None is part of another. */
  label: string;
  title: string;
  /** May carry formatting. */
  text: string;
  /** On the slide's button; without it there is none. */
  cta: string;
  /** Where that button leads. */
  link: PageLink;
  /** On the button and in the line of a card that stands for the slide elsewhere. */
  dashCTA: string;
  dashMessage: string;
  /** Names the help page that explains more. */
  helpCenter: string;
  image: string;
}

function slide(label: string, link: PageLink, helpCenter: string, picture: string): OnboardingSlide {
  const text = (name: string) => `onboarding.${label}.${name}`;
  return {
    label,
    title: text('title'),
    text: text('text'),
    cta: text('cta'),
    link,
    dashCTA: text('dashCTA'),
    dashMessage: text('dashMessage'),
    helpCenter,
    image: `./assets/gfx/onboardingSlides/${picture}PNG.png`,
  };
}

export const tutSlides: readonly OnboardingSlide[] = [
  slide('members', { funcName: 'addContact' }, 'members', 'Members'),
  slide('calendar', { funcName: 'addEvent', appPath: '/app/events' }, 'calendar', 'Calendar'),
  slide('availability', { appPath: '/app/events' }, 'availability', 'Availability'),
  slide('chats', { funcName: 'startChat', appPath: '/app/chats' }, 'chats', 'Chats'),
  slide('newsfeed', { funcName: 'newPost' }, 'newsfeed', 'Newsfeed'),
  slide(
    'payments',
    { funcName: 'brivelPay', appPath: '/app/payments' },
    'collectingPaymentswithPaymentAccounts',
    'Payments',
  ),
  slide('website', { appPath: '/app/website' }, 'website', 'Website'),
];

export const clubDocuments = slide('clubdocuments', { funcName: 'clubDocuments' }, '', 'ClubDocuments');

export const branding = slide('branding', { funcName: 'appDesign' }, 'branding', 'CustomiseApp');
