import type { MenuItem, SitePage } from '@common/wire/website';

const item = (anchorText: string, page: string, below?: MenuItem[]): Partial<MenuItem> => ({
  anchorText,
  editAnchor: true,
  showIcon: false,
  iconUrl: '',
  canDelete: page !== '/',
  page,
  pageData: null,
  externalDestination: false,
  ...(below && { subMenuItems: below }),
});

/** What every new website begins with. */
export const newMenu = {
  mainMenu: [item('Home', '/'), item('News', 'news'), item('Contact', 'contact')],
  settings: { horizontal: true },
};

const page = (template: string, url: string, pageName: string, description: string): Partial<SitePage> => ({
  ...{ template, url, pageName, title: pageName, description, editedTimestamp: -1, bannerImageUrl: '' },
  data: template === 'News index' ? { newsSectionIds: [], incTeamsNewsSection: true } : {},
});

export const newPages = [
  page('home', '/', 'Home', 'Who we are, when we play, and how to join in.'),
  page('News index', 'news', 'News', 'What happens at the club.'),
  page('Contact', 'contact', 'Contact', 'Where to find us and whom to ask.'),
];
