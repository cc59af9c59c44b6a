/*
 * One table describes the administration tools: where each is listed, who may use it and which
 * page it opens. The other functions mostly read this table, either to find the tool behind a URL
 * or to check a person's rights for a tool by name. Nothing here changes after loading, and rights
 * are passed in with each call, so the answers follow the rights that the caller holds at that
 * moment.
 */
import type { Rights } from '@common/rights';
import type { PageLink } from './goto-page.service';

export const toolGroups = ['setup', 'people', 'finances', 'communications', 'other'] as const;
/**
 * The type is derived from the list above, so a new group has to be added only there.
 */
export type ToolGroup = (typeof toolGroups)[number];

/**
 * The compiler checks that the table uses no other names, but not that each name has an entry. A
 * name without one counts as unavailable in canUseTool.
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
   * This looks at rights only. Whether the screen is wide enough is a separate question, answered
   * by isWideOnly.
   */
  isAvailable: (rights: Rights) => boolean;
}

/** The two addresses of a tool: a page of its own, and beside the list of tools on a wide screen. */
const pageOnAllScreens = (path: string): PageLink => ({
  appPath: `/app/manage/${path}`,
  desktopPath: `/app/manage/md/${path}`,
});
/**
 * These conditions are shared by several tools, so a change here affects each tool that uses them.
 */
const maySetUpClub = ({ canSetUpClub }: Rights) => canSetUpClub;
const maySellProducts = ({ canEditProducts }: Rights) => canEditProducts;
/**
 * Managers of subsections aren't included. The notifications tool admits them with a condition of
 * its own.
 */
const isClubOrSectionManager = ({ clubAdmin, sectionManager }: Rights) => clubAdmin || sectionManager;

/** All tools for administrators, in the order of the administration page. */
export const clubTools: ClubTool[] = [
  createTool('editClubDetails', 'setup', 'shield-outline', maySetUpClub, pageOnAllScreens('editClubDetails')),
  createTool('editTeams', 'setup', 'git-branch-outline', maySetUpClub, pageOnAllScreens('editTeams')),
  createTool('appDesign', 'setup', 'brush-outline', maySetUpClub, { funcName: 'appDesign' }),

  createTool(
    'membersCenter',
    'people',
    'people-outline',
    (rights) => (rights.clubAdmin && !rights.noTeamAdmin) || rights.sectionManager || rights.isSafeguarding,
    pageOnAllScreens('membersCenter'),
  ),
  createTool('selectionManager', 'people', 'shirt-outline', ({ canPickTeams }) => canPickTeams, {
    appPath: '/app/manage/selectionManager',
  }),
  createTool('clubRoles', 'people', 'ribbon-outline', maySetUpClub, pageOnAllScreens('clubRoles')),
  createTool(
    'regForms',
    'people',
    'clipboard-outline',
    ({ clubAdmin, noTeamAdmin }) => clubAdmin && !noTeamAdmin,
    pageOnAllScreens('regForms'),
  ),
  createTool(
    'notifications',
    'people',
    'megaphone-outline',
    (rights) => isClubOrSectionManager(rights) || rights.subSectionManager,
    pageOnAllScreens('notifications'),
  ),

  createTool(
    'paymentCenter',
    'finances',
    'wallet-outline',
    ({ canManagePayments, canManageSectionPayments }) => canManagePayments || canManageSectionPayments,
    pageOnAllScreens('paymentCenter'),
  ),
  createTool('products', 'finances', 'pricetags-outline', maySellProducts, pageOnAllScreens('products')),
  createTool('brivelPay', 'finances', 'card-outline', maySellProducts),
  createTool(
    'accounts',
    'finances',
    'business-outline',
    maySellProducts,
    pageOnAllScreens('accounts/manage'),
  ),
  createTool('fundraising', 'finances', 'gift-outline', maySellProducts, { appPath: '/app/fundraising' }),
  createTool(
    'xero',
    'finances',
    'calculator-outline',
    ({ clubAdmin, canManagePayments }) => clubAdmin || canManagePayments,
    pageOnAllScreens('xero'),
  ),

  createTool(
    'emailReports',
    'communications',
    'mail-open-outline',
    isClubOrSectionManager,
    pageOnAllScreens('emailReports'),
  ),
  createTool('vimbly', 'communications', 'videocam-outline', () => true, { appPath: '/app/vimbly' }),
  createTool('sponsors', 'communications', 'star-outline', isClubOrSectionManager, {
    appPath: '/app/manage/sponsors',
  }),
  createTool('pages', 'communications', 'document-text-outline', ({ clubAdmin }) => clubAdmin),

  createTool(
    'adverts',
    'other',
    'pricetag-outline',
    ({ clubAdmin, noTeamAdmin }) => clubAdmin && !noTeamAdmin,
    pageOnAllScreens('adverts'),
  ),
  createTool(
    'ticker',
    'other',
    'notifications-outline',
    (rights) => !rights.noTeamAdmin && isClubOrSectionManager(rights),
  ),
  {
    ...createTool(
      'widgets',
      'other',
      'code-slash-outline',
      ({ clubAdmin, noTeamAdmin }) => clubAdmin && !noTeamAdmin,
      pageOnAllScreens('widgets'),
    ),
    isWideOnly: true,
  },
  {
    ...createTool(
      'fixtures',
      'other',
      'cloud-upload-outline',
      (rights) => !rights.noTeamAdmin && isClubOrSectionManager(rights),
      pageOnAllScreens('fixtures'),
    ),
    isWideOnly: true,
  },
  createTool(
    'kestro',
    'other',
    'qr-code-outline',
    ({ clubAdmin, isSectionTreasurer, kestroOnly }) => clubAdmin || isSectionTreasurer || kestroOnly,
    pageOnAllScreens('kestro'),
  ),
  {
    ...createTool('oldBrivel', 'other', 'time-outline', ({ clubAdmin }) => clubAdmin, {
      funcName: 'olderApp',
    }),
    isWideOnly: true,
  },
];

/** Whether the explanations in the group "People" are open at first. This is for people who have few other tools. */
export function startsWithPeopleTools({ isTreasurer, canEditProducts, canSetUpClub }: Rights): boolean {
  // Being a treasurer is enough on its own, but the other two rights only count together. Somebody
  // who can edit products but not set up the club therefore still starts with the explanations
  // open.
  const hasOtherTools = isTreasurer || (canEditProducts && canSetUpClub);
  return !hasOtherTools;
}

/** The tool that this URL opens beside the administration page. */
export function toolOfUrl(url: string): ToolName | undefined {
  // The name ends at the next slash, question mark or hash, so "/app/manage/md/products?tab=1"
  // gives "products".
  const pageName = /\/md\/([^/?#]+)/.exec(url)?.[1];
  // The page for a single team has no entry in the table, so it is assigned to the tool for all
  // teams by hand.
  if (pageName === 'editTeam') return 'editTeams';

  // Paths start with a slash, so the first piece of the split is empty and the piece after "md"
  // has index 4. For "/app/manage/md/xero", the pieces are "", "app", "manage", "md" and "xero".
  const toolOfPage = clubTools.find(({ link }) => {
    // In "/app/manage/md/accounts/manage", this is "accounts".
    const toolPageName = link?.desktopPath?.split('/')[4];
    return toolPageName === pageName;
  });
  // The name comes from the table and not from the URL, so the result is a real ToolName without a
  // cast.
  return toolOfPage?.name;
}

/**
 * Returns false for a tool that isn't in the table. A tool for wide screens can be usable here on
 * a phone, too, so callers that care about the width have to check isWideOnly themselves.
 */
export function canUseTool(name: ToolName, rights: Rights): boolean {
  const tool = clubTools.find((clubTool) => clubTool.name === name);
  return !!tool?.isAvailable(rights);
}

/**
 * Keeps the entries of the table short. There is no parameter for isWideOnly, so tools that need
 * it spread the result into a new object and add it there. Without a link, the field is present
 * but undefined, which readers of the table treat like a missing one.
 */
function createTool(
  name: ToolName,
  group: ToolGroup,
  icon: string,
  isAvailable: ClubTool['isAvailable'],
  link?: PageLink,
): ClubTool {
  return { name, group, icon, isAvailable, link };
}
