import type { Job } from '@app/area-slots';
import type { PageLink } from '@app/home/data/goto-page.service';
import type { Rights } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';

/** A page or action that people can find. */
export interface PageRecord extends PageLink {
  /** The translation key of the title. If it is empty, the title is in `otherHeading`. */
  headingTranslateString: string;
  otherHeading?: string;
  /** Other words by which people may search for the page. */
  altNames: string;
  /** What people can do there. */
  description?: string;
  /** Something that happens instead of opening a page. */
  runs?: Job;
  /** The name of its entry in `<area>.search.ts`. */
  entryName?: string;
  /** Shows the description before it opens the page. */
  isHelp?: boolean;
  /** Returns whether a person with these rights can open the page. */
  isAllowed?: (rights: Rights) => boolean;
  /** The name of an Ionicon. */
  icon: string;
  /** The team or group whose page this is. The result shows the team's own icon, with `icon` as a small addition. */
  contactLabel?: ContactLabel;
}

export interface HelpRecord extends PageLink {
  id: string | number;
  heading: string;
  des: string;
  /** True if the results don't show the description. People can still find the page by its words. */
  hideDes?: boolean;
  /** SVG code, or the name of an Ionicon. */
  icon: string;
}

const createPage = (
  headingTranslateString: string,
  appPath: string,
  icon: string,
  altNames: string,
  more: Partial<PageRecord> = {},
): PageRecord => ({ headingTranslateString, appPath, icon, altNames, ...more });

/** The most common actions of managers, which are suggested before people type anything. */
export const managerShortcuts: readonly PageRecord[] = [
  createPage('Contacts', '/app/contacts', 'people-outline', 'Address Book'),
  createPage('adminMenu.addMembers', '', 'person-add-outline', '', {
    otherHeading: 'invite contacts',
    funcName: 'addContact',
    isAllowed: ({ canManageMembers }) => canManageMembers,
  }),
  createPage('adminMenu.startChat', '', 'chatbox-ellipses-outline', '', { funcName: 'startChat' }),
  createPage('adminMenu.addEvents', '', 'calendar-number-outline', '', { funcName: 'addEvent' }),
];

/** Returns the pages of a team or group: one with its members, and its calendar. */
export function teamPages(
  contactLabel: ContactLabel,
  infoText: string,
  calendarTitle: (name: string) => string,
): PageRecord[] {
  const { contactLabelId, name, initials = '', displayTeam } = contactLabel;
  const commonFields = { headingTranslateString: '', contactLabel };
  const pages: PageRecord[] = [
    {
      ...commonFields,
      otherHeading: `${name} ${infoText}`,
      altNames: `${name} team, ${name} info, ${name} page, ${name} coach, ${name} equipo, ${initials}`,
      icon: 'shirt',
      funcName: 'openTeam',
      funcData: contactLabelId,
    },
  ];
  if (displayTeam) {
    pages.push({
      ...commonFields,
      otherHeading: calendarTitle(name),
      altNames: `${name} matches, ${name} training, ${name} events, ${name} calendario, ${initials}`,
      icon: 'calendar',
      appPath: `/app/events/section/${contactLabelId}`,
    });
  }
  return pages;
}

export function pageKey({
  entryName,
  isHelp,
  runs,
  funcName,
  funcData = '',
  appPath = '',
}: PageRecord): string {
  const sharesPage = isHelp || runs;
  if (sharesPage) return `page_help_${entryName}`;

  const target = funcName ? `${funcName}${String(funcData)}` : appPath;
  return `page_${target}`;
}
