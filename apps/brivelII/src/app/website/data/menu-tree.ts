import { mergeChanges } from '@common/merge-changes';
import type { MenuItem, SiteFooter, SiteHeader, SiteMenu } from '@common/wire/website';
import { plainAddress } from './site-links';

const joinLink = (uuid: string): MenuItem => ({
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

export const plainHeader = (): SiteHeader => ({
  lastEditedTimestamp: -1,
  menuLinks: [],
  header: '',
  showLogIn: true,
  showJoinNow: true,
  joinLink: joinLink('headerJoinLink'),
});

export const plainFooter = (): SiteFooter => ({
  lastEditedTimestamp: -1,
  colOneLinks: [],
  colTwoLinks: [],
  showLogIn: true,
  showJoinNow: true,
  joinLink: joinLink('footerJoinLink'),
  socialLinks: { showFacebook: true, showTwitter: true, showInstagram: true, showYoutube: true },
});

/** Creates an empty menu entry for the end of a list. */
export const newItem = (orderIndex: number): MenuItem => ({
  ...joinLink(crypto.randomUUID()),
  editAnchor: true,
  canDelete: true,
  orderIndex,
  subMenuItems: undefined,
});

/** Whether one of the entries, on any level, leads to this page or to one below it. */
export function leadsTo(items: readonly MenuItem[], path: string): boolean {
  return items.some(({ page, subMenuItems }) => {
    const own = page?.replace(/^\//, '') ?? '';
    return own === path || own.startsWith(`${path}/`) || leadsTo(subMenuItems ?? [], path);
  });
}

/** True if the entry only contains other entries, without a page of its own. */
export function holdsOthers({ page, subMenuItems }: MenuItem): boolean {
  return !!subMenuItems && (!page || subMenuItems.length > 0);
}

/** Numbers the entries by their position. Entries that have moved get a new timestamp. */
export function inOrder(items: MenuItem[], now = Date.now()): MenuItem[] {
  return items.map((item, orderIndex) =>
    item.orderIndex === orderIndex ? item : { ...item, orderIndex, lastEditedTimestamp: now },
  );
}

/**
 * Changes the list of entries at this path. An empty path means the top level. All parent entries are marked as edited.
 */
export function changeList(
  items: MenuItem[],
  path: readonly string[],
  change: (list: MenuItem[]) => MenuItem[],
  now = Date.now(),
): MenuItem[] {
  const [uuid, ...below] = path;
  if (!uuid) return inOrder(change(items), now);
  return items.map((item) =>
    item.uuid === uuid
      ? {
          ...item,
          subMenuItems: changeList(item.subMenuItems ?? [], below, change, now),
          lastEditedTimestamp: now,
        }
      : item,
  );
}

const stampOf = ({ lastEditedTimestamp = 0 }: MenuItem) => lastEditedTimestamp;

/** The content of an entry without its position, which changes whenever other entries are moved. */
const wordsOf = (item: MenuItem): string =>
  JSON.stringify(item, (name, value: unknown) =>
    ['orderIndex', 'lastEditedTimestamp'].includes(name) ? undefined : value,
  );

const isEdited = (item: MenuItem, known: MenuItem): boolean =>
  stampOf(item) > stampOf(known) && wordsOf(item) !== wordsOf(known);

/** Merges two versions of an entry. If both people have changed the same field, the later change wins. */
function mergeItem(mine: MenuItem, theirs: MenuItem, known: MenuItem | undefined): MenuItem {
  const [later, earlier] = stampOf(theirs) > stampOf(mine) ? [theirs, mine] : [mine, theirs];
  if (!known) return later;
  // Sub-entries are merged separately, by their own timestamps.
  const plain = ({ subMenuItems, ...item }: MenuItem) => ({ ...item, holds: !!subMenuItems });
  const { holds, ...merged } = mergeChanges(plain(known), plain(later), plain(earlier));
  return { ...merged, ...(holds && { subMenuItems: later.subMenuItems ?? earlier.subMenuItems ?? [] }) };
}

/**
 * Merges the person's list with the one in the file, which others may have edited. The later edit of each entry wins.
 * `known` is the file's previous list: entries that are missing on one side were deleted there. They stay deleted
 * unless the other side has edited them.
 */
export function mergeTree(mine: MenuItem[], theirs: MenuItem[], known: MenuItem[] = []): MenuItem[] {
  const find = (items: MenuItem[], { uuid }: MenuItem) => items.find((item) => item.uuid === uuid);
  const kept = mine.flatMap((item) => {
    const [other, old] = [find(theirs, item), find(known, item)];
    if (!other) return old && !isEdited(item, old) ? [] : [item];

    const winner = mergeItem(item, other, old);
    if (!winner.subMenuItems) return [winner];

    // Merge the sub-entries too, because both people may have changed different ones.
    const below = mergeTree(item.subMenuItems ?? [], other.subMenuItems ?? [], old?.subMenuItems);
    return [{ ...winner, subMenuItems: below }];
  });
  const added = theirs.filter((item) => {
    const old = find(known, item);
    return !find(mine, item) && (!old || isEdited(item, old));
  });
  const place = (item: MenuItem, at: number) => item.orderIndex ?? at;
  return [...kept, ...added]
    .map((item, at) => ({ item, place: place(item, at) }))
    .sort((one, other) => one.place - other.place)
    .map(({ item }) => item);
}

interface Place {
  item: MenuItem;
  /** The id of the parent entry. */
  parent: string;
}

const placesOf = (items: MenuItem[] = [], parent = ''): Place[] =>
  items.flatMap((item) => [{ item, parent }, ...placesOf(item.subMenuItems, item.uuid)]);

/**
 * Merges the whole menu. If one person moves an entry to another level while another person edits it, the entry appears
 * only once, at its new place and with the edits.
 */
export function mergeMainMenu(mine: MenuItem[], theirs: MenuItem[], known: MenuItem[] = []): MenuItem[] {
  // An entry that was moved to another level looks new there, even if somebody else has deleted it.
  const isGone = (item: MenuItem): boolean => {
    const old = find(known, item.uuid)?.item;
    return !!old && !isEdited(item, old) && [mine, theirs].some((tree) => !find(tree, item.uuid));
  };
  const without = (items: MenuItem[]): MenuItem[] =>
    items
      .filter((item) => !isGone(item))
      .map((item) => (item.subMenuItems ? { ...item, subMenuItems: without(item.subMenuItems) } : item));
  const find = (tree: MenuItem[], uuid: string) => placesOf(tree).find(({ item }) => item.uuid === uuid);
  const merged = without(mergeTree(mine, theirs, known));
  const places = placesOf(merged);
  const uuids = new Set(places.map(({ item }) => item.uuid));
  if (uuids.size === places.length) return merged;

  const parents = new Map<string, string>();
  for (const { item, parent } of places) {
    const last = parents.get(item.uuid);
    if (last === undefined || last === find(known, item.uuid)?.parent) {
      parents.set(item.uuid, parent);
    }
  }
  const once = (items: MenuItem[], parent: string): MenuItem[] =>
    items.flatMap((item) => {
      if (parents.get(item.uuid) !== parent) return [];
      const [own, other] = [find(mine, item.uuid), find(theirs, item.uuid)];
      const latest = own && other ? mergeItem(own.item, other.item, find(known, item.uuid)?.item) : item;
      const { orderIndex, subMenuItems } = item;
      return [{ ...latest, orderIndex, subMenuItems: subMenuItems && once(subMenuItems, item.uuid) }];
    });
  const all = once(merged, '');
  // If two people move two entries into each other, both would disappear. Keep the simple merge then.
  return placesOf(all).length === uuids.size ? all : merged;
}

/** Merges the person's changes into the menu of the file. `known` is the version that they started from. */
export function mergeMenu(mine: SiteMenu, theirs: SiteMenu, known?: SiteMenu): SiteMenu {
  const later = <Part extends { lastEditedTimestamp: number }>(own: Part, other: Part) =>
    other.lastEditedTimestamp > own.lastEditedTimestamp ? other : own;
  return {
    ...theirs,
    mainMenu: mergeMainMenu(mine.mainMenu, theirs.mainMenu, known?.mainMenu),
    header: later(mine.header, theirs.header),
    footer: later(mine.footer, theirs.footer),
  };
}

/** Applies a change to all links of the menu, the header and the footer. */
export function mapLinks(menu: SiteMenu, change: (item: MenuItem) => MenuItem): SiteMenu {
  const all = (items: MenuItem[]): MenuItem[] => {
    const changed = items.map((item) => {
      const below = item.subMenuItems && all(item.subMenuItems);
      const own = change(item);
      return below === item.subMenuItems ? own : { ...own, subMenuItems: below };
    });
    return changed.every((item, at) => item === items[at]) ? items : changed;
  };
  const { header, footer } = menu;
  return {
    ...menu,
    mainMenu: all(menu.mainMenu),
    header: { ...header, menuLinks: all(header.menuLinks), joinLink: change(header.joinLink) },
    footer: {
      ...footer,
      colOneLinks: all(footer.colOneLinks),
      colTwoLinks: all(footer.colTwoLinks),
      joinLink: change(footer.joinLink),
    },
  };
}

/** Updates the menu's links after a page has moved. Without `to`, the page was deleted and its links are removed. */
export function followPage(menu: SiteMenu, from: string, to?: string, now = Date.now()): SiteMenu {
  const leadsThere = ({ externalDestination, page }: MenuItem) =>
    !externalDestination && !!page && plainAddress(page) === plainAddress(from);
  const moved = (item: MenuItem): MenuItem =>
    leadsThere(item) ? { ...item, page: to ?? '', lastEditedTimestamp: now } : item;
  const all = (items: MenuItem[]): MenuItem[] => {
    const left = items.flatMap((item) => {
      const below = item.subMenuItems && all(item.subMenuItems);
      if (to === undefined && leadsThere(item) && !below?.length) return [];
      const own = moved(item);
      return below === item.subMenuItems ? own : { ...own, subMenuItems: below, lastEditedTimestamp: now };
    });
    const isSame = left.length === items.length && left.every((item, at) => item === items[at]);
    return isSame ? items : inOrder(left, now);
  };
  const edited = <Part extends { lastEditedTimestamp: number }>(part: Part, changes: Partial<Part>): Part =>
    Object.entries(changes).some(([name, value]) => part[name as keyof Part] !== value)
      ? { ...part, ...changes, lastEditedTimestamp: now }
      : part;
  const [mainMenu, header, footer] = [
    all(menu.mainMenu),
    edited(menu.header, { menuLinks: all(menu.header.menuLinks), joinLink: moved(menu.header.joinLink) }),
    edited(menu.footer, {
      colOneLinks: all(menu.footer.colOneLinks),
      colTwoLinks: all(menu.footer.colTwoLinks),
      joinLink: moved(menu.footer.joinLink),
    }),
  ];
  const isSame = mainMenu === menu.mainMenu && header === menu.header && footer === menu.footer;
  return isSame ? menu : { ...menu, mainMenu, header, footer, editedTimestamp: now };
}
