import { mergeChanges } from '@common/merge-changes';
import type { MenuItem, SiteFooter, SiteHeader, SiteMenu } from '@common/wire/website';
import { withoutLeadingSlash } from './site-links';

const createEmptyLink = (uuid: string): MenuItem => ({
  uuid,
  anchorText: '',
  editAnchor: false,
  showIcon: false,
  iconUrl: '',
  canDelete: false,
  page: '',
  pageData: null,
  externalDestination: false,
  orderIndex: 0,
  subMenuItems: [],
});

export const createDefaultHeader = (): SiteHeader => ({
  lastEditedTimestamp: -1,
  menuLinks: [],
  header: '',
  showLogIn: true,
  showJoinNow: true,
  joinLink: createEmptyLink('headerJoinLink'),
});

export const createDefaultFooter = (): SiteFooter => ({
  lastEditedTimestamp: -1,
  colOneLinks: [],
  colTwoLinks: [],
  showLogIn: true,
  showJoinNow: true,
  joinLink: createEmptyLink('footerJoinLink'),
  socialLinks: { showFacebook: true, showTwitter: true, showInstagram: true, showYoutube: true },
});

/** Creates an empty menu entry for the end of a list. */
export const createMenuItem = (orderIndex: number): MenuItem => ({
  ...createEmptyLink(crypto.randomUUID()),
  editAnchor: true,
  canDelete: true,
  orderIndex,
  subMenuItems: undefined,
});

/** Whether the menu contains a link to this page or to a page below it. Submenus are searched, too. */
export function hasLinkTo(items: readonly MenuItem[], path: string): boolean {
  return items.some(({ page, subMenuItems }) => {
    const linkedPath = page?.replace(/^\//, '') ?? '';
    const leadsToPath = linkedPath === path || linkedPath.startsWith(`${path}/`);
    return leadsToPath || hasLinkTo(subMenuItems ?? [], path);
  });
}

/** Whether a menu entry opens a submenu instead of a page. */
export function isSubmenuItem({ page, subMenuItems }: MenuItem): boolean {
  if (!subMenuItems) return false;
  const hasNoPage = !page;
  return hasNoPage || subMenuItems.length > 0;
}

/** Numbers the entries by their position. Entries that have moved get a new timestamp. */
export function renumberItems(items: MenuItem[], now = Date.now()): MenuItem[] {
  return items.map((item, position) => {
    const hasMoved = item.orderIndex !== position;
    return hasMoved ? { ...item, orderIndex: position, lastEditedTimestamp: now } : item;
  });
}

/**
 * Changes the entries of one menu. `path` contains the ids of the parent entries, from the top level down. All parent
 * entries are marked as edited.
 */
export function changeItemsAt(
  items: MenuItem[],
  path: readonly string[],
  change: (list: MenuItem[]) => MenuItem[],
  now = Date.now(),
): MenuItem[] {
  const [parentId, ...remainingPath] = path;
  if (!parentId) return renumberItems(change(items), now);

  return items.map((item) => {
    if (item.uuid !== parentId) return item;
    const subMenuItems = changeItemsAt(item.subMenuItems ?? [], remainingPath, change, now);
    return { ...item, subMenuItems, lastEditedTimestamp: now };
  });
}

const editTimeOf = ({ lastEditedTimestamp = 0 }: MenuItem) => lastEditedTimestamp;

/**
 * The content of a menu entry as a text, to compare two versions. The position is left out, because it also changes
 * when other entries are moved.
 */
function serializeContent(item: MenuItem): string {
  const ignoredFields = ['orderIndex', 'lastEditedTimestamp'];
  return JSON.stringify(item, (field, value: unknown) => (ignoredFields.includes(field) ? undefined : value));
}

/** Whether somebody has changed the content of a menu entry since an earlier version. */
function isEditedSince(item: MenuItem, earlierVersion: MenuItem): boolean {
  const isNewer = editTimeOf(item) > editTimeOf(earlierVersion);
  return isNewer && serializeContent(item) !== serializeContent(earlierVersion);
}

/**
 * Merges two people's versions of a menu entry. If both have changed the same field, the later change wins. `original`
 * is the version with which they started.
 */
function mergeMenuItem(mine: MenuItem, theirs: MenuItem, original: MenuItem | undefined): MenuItem {
  const isTheirsLater = editTimeOf(theirs) > editTimeOf(mine);
  const [later, earlier] = isTheirsLater ? [theirs, mine] : [mine, theirs];
  if (!original) return later;

  // The entries of a submenu are merged separately, by their own timestamps.
  const withoutSubMenu = ({ subMenuItems, ...item }: MenuItem) => ({ ...item, hasSubMenu: !!subMenuItems });
  const { hasSubMenu, ...merged } = mergeChanges(
    withoutSubMenu(original),
    withoutSubMenu(later),
    withoutSubMenu(earlier),
  );
  if (!hasSubMenu) return merged;
  return { ...merged, subMenuItems: later.subMenuItems ?? earlier.subMenuItems ?? [] };
}

/**
 * Merges two people's versions of a list of menu entries. `original` is the version with which they started. If one
 * person has deleted an entry, it stays deleted, unless the other person has edited it.
 */
export function mergeTree(mine: MenuItem[], theirs: MenuItem[], original: MenuItem[] = []): MenuItem[] {
  const findSameItem = (items: MenuItem[], { uuid }: MenuItem) => items.find((item) => item.uuid === uuid);

  const mergedItems = mine.flatMap((myItem) => {
    const theirItem = findSameItem(theirs, myItem);
    const originalItem = findSameItem(original, myItem);
    if (!theirItem) {
      const isDeletedByThem = originalItem && !isEditedSince(myItem, originalItem);
      return isDeletedByThem ? [] : [myItem];
    }

    const mergedItem = mergeMenuItem(myItem, theirItem, originalItem);
    if (!mergedItem.subMenuItems) return [mergedItem];

    // Merge the submenus, too, because both people may have changed different entries there.
    const subMenuItems = mergeTree(
      myItem.subMenuItems ?? [],
      theirItem.subMenuItems ?? [],
      originalItem?.subMenuItems,
    );
    return [{ ...mergedItem, subMenuItems }];
  });
  const itemsOnlyInTheirs = theirs.filter((theirItem) => {
    if (findSameItem(mine, theirItem)) return false;
    const originalItem = findSameItem(original, theirItem);
    return !originalItem || isEditedSince(theirItem, originalItem);
  });
  return sortByPosition([...mergedItems, ...itemsOnlyInTheirs]);
}

/** Sorts menu entries by their stored position, or else by their place in the list. */
function sortByPosition(items: MenuItem[]): MenuItem[] {
  return items
    .map((item, index) => ({ item, position: item.orderIndex ?? index }))
    .sort((first, second) => first.position - second.position)
    .map(({ item }) => item);
}

interface ItemWithParent {
  item: MenuItem;
  /** The id of the parent entry, or an empty text on the top level. */
  parentId: string;
}

/** Lists the menu entries of all levels, each with the id of its parent entry. */
const listItemsWithParents = (items: MenuItem[] = [], parentId = ''): ItemWithParent[] =>
  items.flatMap((item) => [{ item, parentId }, ...listItemsWithParents(item.subMenuItems, item.uuid)]);

const findInMenu = (menu: MenuItem[], uuid: string): ItemWithParent | undefined =>
  listItemsWithParents(menu).find(({ item }) => item.uuid === uuid);

/**
 * Merges two people's versions of the main menu. `original` is the version with which they started. If one person moves
 * an entry to another level while another person edits it, the entry appears only once, at its new place and with the
 * edits.
 */
export function mergeMainMenu(mine: MenuItem[], theirs: MenuItem[], original: MenuItem[] = []): MenuItem[] {
  // If one person moves an entry to another level while another person deletes it, `mergeTree` takes the moved entry
  // for a new one. Remove such entries.
  const isDeleted = ({ item }: ItemWithParent): boolean => {
    const originalItem = findInMenu(original, item.uuid)?.item;
    if (!originalItem || isEditedSince(item, originalItem)) return false;
    return !findInMenu(mine, item.uuid) || !findInMenu(theirs, item.uuid);
  };
  const mergedMenu = removeItems(mergeTree(mine, theirs, original), isDeleted);
  const entries = listItemsWithParents(mergedMenu);
  const uuids = new Set(entries.map(({ item }) => item.uuid));
  const hasDuplicates = uuids.size !== entries.length;
  if (!hasDuplicates) return mergedMenu;

  const parentIds = chooseParents(entries, original);
  const isDuplicate = ({ item, parentId }: ItemWithParent) => parentIds.get(item.uuid) !== parentId;
  const withoutDuplicates = removeItems(mergedMenu, isDuplicate);
  // If one person moves entry A into B, and another person moves B into A, both entries would be removed as duplicates.
  // Return the menu with the duplicates then.
  if (listItemsWithParents(withoutDuplicates).length !== uuids.size) return mergedMenu;
  return withLatestContent(withoutDuplicates, mine, theirs, original);
}

/** Removes entries from all levels of a menu. */
function removeItems(
  items: MenuItem[],
  isRemoved: (entry: ItemWithParent) => boolean,
  parentId = '',
): MenuItem[] {
  return items
    .filter((item) => !isRemoved({ item, parentId }))
    .map((item) => {
      if (!item.subMenuItems) return item;
      return { ...item, subMenuItems: removeItems(item.subMenuItems, isRemoved, item.uuid) };
    });
}

/**
 * Returns the id of the parent for each entry. An entry that one person has moved appears twice in the list. Its new
 * parent is chosen then.
 */
function chooseParents(entries: ItemWithParent[], original: MenuItem[]): Map<string, string> {
  const parentIds = new Map<string, string>();
  for (const { item, parentId } of entries) {
    const chosenId = parentIds.get(item.uuid);
    const isOldParent = chosenId === findInMenu(original, item.uuid)?.parentId;
    if (chosenId === undefined || isOldParent) {
      parentIds.set(item.uuid, parentId);
    }
  }
  return parentIds;
}

/** Merges the content of all entries that are in both people's menus, even if one person has moved them. */
function withLatestContent(
  items: MenuItem[],
  mine: MenuItem[],
  theirs: MenuItem[],
  original: MenuItem[],
): MenuItem[] {
  return items.map((item) => {
    const { uuid, orderIndex, subMenuItems } = item;
    const myItem = findInMenu(mine, uuid)?.item;
    const theirItem = findInMenu(theirs, uuid)?.item;
    const originalItem = findInMenu(original, uuid)?.item;
    const latestItem = myItem && theirItem ? mergeMenuItem(myItem, theirItem, originalItem) : item;
    return {
      ...latestItem,
      orderIndex,
      subMenuItems: subMenuItems && withLatestContent(subMenuItems, mine, theirs, original),
    };
  });
}

/** Merges the person's changes into the menu of the file. `original` is the version with which the person started. */
export function mergeMenu(mine: SiteMenu, theirs: SiteMenu, original?: SiteMenu): SiteMenu {
  const laterOf = <Part extends { lastEditedTimestamp: number }>(myPart: Part, theirPart: Part) =>
    theirPart.lastEditedTimestamp > myPart.lastEditedTimestamp ? theirPart : myPart;
  return {
    ...theirs,
    mainMenu: mergeMainMenu(mine.mainMenu, theirs.mainMenu, original?.mainMenu),
    header: laterOf(mine.header, theirs.header),
    footer: laterOf(mine.footer, theirs.footer),
  };
}

/** Applies a change to all links of the menu, the header and the footer. */
export function mapMenuLinks(menu: SiteMenu, change: (item: MenuItem) => MenuItem): SiteMenu {
  const { mainMenu, header, footer } = menu;
  return {
    ...menu,
    mainMenu: mapItems(mainMenu, change),
    header: {
      ...header,
      menuLinks: mapItems(header.menuLinks, change),
      joinLink: change(header.joinLink),
    },
    footer: {
      ...footer,
      colOneLinks: mapItems(footer.colOneLinks, change),
      colTwoLinks: mapItems(footer.colTwoLinks, change),
      joinLink: change(footer.joinLink),
    },
  };
}

/** Applies a change to menu entries of all levels. Returns the same list if nothing has changed. */
function mapItems(items: MenuItem[], change: (item: MenuItem) => MenuItem): MenuItem[] {
  const newItems = items.map((item) => {
    const subMenuItems = item.subMenuItems && mapItems(item.subMenuItems, change);
    const newItem = change(item);
    const hasSameSubMenu = subMenuItems === item.subMenuItems;
    return hasSameSubMenu ? newItem : { ...newItem, subMenuItems };
  });
  return isSameList(newItems, items) ? items : newItems;
}

const isSameList = (newItems: MenuItem[], items: MenuItem[]): boolean =>
  newItems.length === items.length && newItems.every((item, index) => item === items[index]);

/**
 * Updates the menu's links after a page's address has changed. If `to` is missing, the page was deleted, and the links
 * to it are removed.
 */
export function updateMenuLinks(menu: SiteMenu, from: string, to?: string, now = Date.now()): SiteMenu {
  const isPageDeleted = to === undefined;
  const leadsToPage = ({ externalDestination, page }: MenuItem) =>
    !externalDestination && !!page && withoutLeadingSlash(page) === withoutLeadingSlash(from);
  const updateLink = (item: MenuItem): MenuItem =>
    leadsToPage(item) ? { ...item, page: to ?? '', lastEditedTimestamp: now } : item;
  const updateLinks = (items: MenuItem[]): MenuItem[] => {
    const newItems = items.flatMap((item) => {
      const subMenuItems = item.subMenuItems && updateLinks(item.subMenuItems);
      if (isPageDeleted && leadsToPage(item) && !subMenuItems?.length) return [];

      const newItem = updateLink(item);
      const hasSameSubMenu = subMenuItems === item.subMenuItems;
      return hasSameSubMenu ? newItem : { ...newItem, subMenuItems, lastEditedTimestamp: now };
    });
    return isSameList(newItems, items) ? items : renumberItems(newItems, now);
  };

  const mainMenu = updateLinks(menu.mainMenu);
  const headerLinks = {
    menuLinks: updateLinks(menu.header.menuLinks),
    joinLink: updateLink(menu.header.joinLink),
  };
  const footerLinks = {
    colOneLinks: updateLinks(menu.footer.colOneLinks),
    colTwoLinks: updateLinks(menu.footer.colTwoLinks),
    joinLink: updateLink(menu.footer.joinLink),
  };
  const header = changePart(menu.header, headerLinks, now);
  const footer = changePart(menu.footer, footerLinks, now);
  const isUnchanged = mainMenu === menu.mainMenu && header === menu.header && footer === menu.footer;
  return isUnchanged ? menu : { ...menu, mainMenu, header, footer, editedTimestamp: now };
}

/** Changes the header or the footer and its timestamp. Returns the same object if nothing has changed. */
function changePart<Part extends { lastEditedTimestamp: number }>(
  part: Part,
  changes: Partial<Part>,
  now: number,
): Part {
  const hasChanges = Object.entries(changes).some(([field, value]) => part[field as keyof Part] !== value);
  return hasChanges ? { ...part, ...changes, lastEditedTimestamp: now } : part;
}
