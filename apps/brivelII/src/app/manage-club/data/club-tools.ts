/*
 * Keeps the administration tools in one ordered array and answers questions about it. Each entry
 * pairs a name with a predicate over the user's rights and, optionally, a link. One lookup finds
 * an entry by name and runs its predicate, and another compares a URL with the desktop paths of
 * the links. The array is built while the module loads: the helper that makes its entries is a
 * hoisted function and may stand at the end, but the shared predicates and the path helper are
 * constants and must stay above the array.
 */
import type { PageLink } from '@app/home/data/goto-page.service';
import type { Rights } from '@common/rights';

/**
 * The literal types kept by "as const" are the source of ToolGroup, so a group added here is
 * accepted by the type at once.
 */
export const toolGroups = ['setup', 'people', 'finances', 'communications', 'other'] as const;
export type ToolGroup = (typeof toolGroups)[number];

/**
 * This union is written by hand and not derived from clubTools. The compiler rejects a misspelled
 * name in an entry, but it doesn't notice a name that has no entry. For such a name mayUse returns
 * false.
 */
export type ToolName =
  | 'editClubDetails'
  | 'editTeams'
  | 'appDesign'
  | 'membersCenter'
  | 'selectionManager'
  | 'clubRoles'
  | 'regForms'
  | 'notifications'
  | 'paymentCenter'
  | 'products'
  | 'brivelPay'
  | 'accounts'
  | 'fundraising'
  | 'xero'
  | 'emailReports'
  | 'vimbly'
  | 'sponsors'
  | 'pages'
  | 'adverts'
  | 'ticker'
  | 'widgets'
  | 'fixtures'
  | 'kestro'
  | 'oldBrivel';

export interface ClubTool {
  name: ToolName;
  group: ToolGroup;
  icon: string;
  /** The page of the tool. If it is missing, the administration page itself opens the tool. */
  link?: PageLink;
  /** Whether phones have too little room for the tool. */
  isWideOnly?: boolean;
  /**
   * Takes the rights as an argument and stores nothing, so the answer follows the rights that are
   * passed in each time.
   */
  shown: (rights: Rights) => boolean;
}

/**
 * Gives a tool the same path in both layouts. 'accounts/manage' becomes
 * /app/manage/accounts/manage and /app/manage/md/accounts/manage. toolAt relies on the position of
 * "md" in the second one.
 */
const both = (path: string): PageLink => ({
  appPath: `/app/manage/${path}`,
  desktopPath: `/app/manage/md/${path}`,
});
const setsUp = ({ canSetUpClub }: Rights) => canSetUpClub;
const collects = ({ canEditProducts }: Rights) => canEditProducts;
/**
 * Some entries narrow this rule with noTeamAdmin, and "notifications" widens it with
 * subSectionManager, so a change here affects those tools too.
 */
const leads = ({ clubAdmin, sectionManager }: Rights) => clubAdmin || sectionManager;

/** All tools for administrators, in the order of the administration page. */
export const clubTools: ClubTool[] = [
  tool('editClubDetails', 'setup', 'shield-outline', setsUp, both('editClubDetails')),
  tool('editTeams', 'setup', 'git-branch-outline', setsUp, both('editTeams')),
  tool('appDesign', 'setup', 'brush-outline', setsUp, { funcName: 'appDesign' }),

  tool(
    'membersCenter',
    'people',
    'people-outline',
    (rights) => (rights.clubAdmin && !rights.noTeamAdmin) || rights.sectionManager || rights.isSafeguarding,
    both('membersCenter'),
  ),
  tool('selectionManager', 'people', 'shirt-outline', ({ canPickTeams }) => canPickTeams, {
    appPath: '/app/manage/selectionManager',
  }),
  tool('clubRoles', 'people', 'ribbon-outline', setsUp, both('clubRoles')),
  tool(
    'regForms',
    'people',
    'clipboard-outline',
    ({ clubAdmin, noTeamAdmin }) => clubAdmin && !noTeamAdmin,
    both('regForms'),
  ),
  tool(
    'notifications',
    'people',
    'megaphone-outline',
    (rights) => leads(rights) || rights.subSectionManager,
    both('notifications'),
  ),

  tool(
    'paymentCenter',
    'finances',
    'wallet-outline',
    ({ canManagePayments, canManageSectionPayments }) => canManagePayments || canManageSectionPayments,
    both('paymentCenter'),
  ),
  tool('products', 'finances', 'pricetags-outline', collects, both('products')),
  tool('brivelPay', 'finances', 'card-outline', collects),
  tool('accounts', 'finances', 'business-outline', collects, both('accounts/manage')),
  tool('fundraising', 'finances', 'gift-outline', collects, { appPath: '/app/fundraising' }),
  tool(
    'xero',
    'finances',
    'calculator-outline',
    ({ clubAdmin, canManagePayments }) => clubAdmin || canManagePayments,
    both('xero'),
  ),

  tool('emailReports', 'communications', 'mail-open-outline', leads, both('emailReports')),
  tool('vimbly', 'communications', 'videocam-outline', () => true, { appPath: '/app/vimbly' }),
  tool('sponsors', 'communications', 'star-outline', leads, { appPath: '/app/manage/sponsors' }),
  tool('pages', 'communications', 'document-text-outline', ({ clubAdmin }) => clubAdmin),

  tool(
    'adverts',
    'other',
    'pricetag-outline',
    ({ clubAdmin, noTeamAdmin }) => clubAdmin && !noTeamAdmin,
    both('adverts'),
  ),
  tool('ticker', 'other', 'notifications-outline', (rights) => !rights.noTeamAdmin && leads(rights)),
  {
    ...tool(
      'widgets',
      'other',
      'code-slash-outline',
      ({ clubAdmin, noTeamAdmin }) => clubAdmin && !noTeamAdmin,
      both('widgets'),
    ),
    isWideOnly: true,
  },
  {
    ...tool(
      'fixtures',
      'other',
      'cloud-upload-outline',
      (rights) => !rights.noTeamAdmin && leads(rights),
      both('fixtures'),
    ),
    isWideOnly: true,
  },
  tool(
    'kestro',
    'other',
    'qr-code-outline',
    ({ clubAdmin, isSectionTreasurer, kestroOnly }) => clubAdmin || isSectionTreasurer || kestroOnly,
    both('kestro'),
  ),
  {
    ...tool('oldBrivel', 'other', 'time-outline', ({ clubAdmin }) => clubAdmin, { funcName: 'olderApp' }),
    isWideOnly: true,
  },
];

/** Whether the explanations in the group "People" are open at first. This is for people who have few other tools. */
export const opensPeople = ({ isTreasurer, canEditProducts, canSetUpClub }: Rights): boolean =>
  !isTreasurer && !(canEditProducts && canSetUpClub);

/** The tool that this URL opens beside the administration page. */
export function toolAt(url: string): ToolName | undefined {
  // Takes the segment after /md/ and stops at a slash, query or fragment:
  // /app/manage/md/accounts/manage?a=1 gives "accounts".
  const root = /\/md\/([^/?#]+)/.exec(url)?.[1];
  // No entry has a desktop path with the segment "editTeam", so this page is assigned to its tool
  // by hand.
  if (root === 'editTeam') return 'editTeams';
  // A desktop path begins with a slash, so its first part is empty and index 4 is the segment
  // after "md": '', 'app', 'manage', 'md', 'accounts'. The path can differ from the name, so the
  // name of the entry is returned and not the segment.
  return clubTools.find(({ link }) => link?.desktopPath?.split('/')[4] === root)?.name;
}

/**
 * Asks only the predicate of the entry. isWideOnly plays no part here, so a caller has to check
 * the width of the screen separately. The search stops at the first match, so names must stay
 * unique.
 */
export const mayUse = (name: ToolName, rights: Rights): boolean =>
  !!clubTools.find((one) => one.name === name)?.shown(rights);

/**
 * Has no parameter for isWideOnly. Entries that need it spread the result into a new object and
 * add the field there.
 */
function tool(
  name: ToolName,
  group: ToolGroup,
  icon: string,
  shown: ClubTool['shown'],
  link?: PageLink,
): ClubTool {
  return { name, group, icon, shown, link };
}
