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

/** Of a new entry at the end of a list. */
export const newItem = (orderIndex: number): MenuItem => ({
  ...joinLink(crypto.randomUUID()),
  editAnchor: true,
  canDelete: true,
  orderIndex,
  subMenuItems: undefined,
});

/** Whether an entry, at any depth, opens this page or one below it. */
export function leadsTo(items: readonly MenuItem[], path: string): boolean {
  return items.some(({ page, subMenuItems }) => {
    const own = page?.replace(/^\//, '') ?? '';
    return own === path || own.startsWith(`${path}/`) || leadsTo(subMenuItems ?? [], path);
  });
}

/** It leads nowhere itself and holds others. */
export function holdsOthers({ page, subMenuItems }: MenuItem): boolean {
  return !!subMenuItems && (!page || subMenuItems.length > 0);
}

/** The list with every entry at its place, and stamped where that is new. */
export function inOrder(items: MenuItem[], now = Date.now()): MenuItem[] {
  return items.map((item, orderIndex) =>
    item.orderIndex === orderIndex ? item : { ...item, orderIndex, lastEditedTimestamp: now },
  );
}

/** Changes the list below the entries of this path; an empty one names the top. All above it count as edited. */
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

/** All of an entry but its place, which others change with each move. */
const wordsOf = (item: MenuItem): string =>
  JSON.stringify(item, (name, value: unknown) =>
    ['orderIndex', 'lastEditedTimestamp'].includes(name) ? undefined : value,
  );

const isEdited = (item: MenuItem, known: MenuItem): boolean =>
  stampOf(item) > stampOf(known) && wordsOf(item) !== wordsOf(known);

/** What two people made of the same entry; where both changed the same of it, the later one counts. */
function mergeItem(mine: MenuItem, theirs: MenuItem, known: MenuItem | undefined): MenuItem {
  const [later, earlier] = stampOf(theirs) > stampOf(mine) ? [theirs, mine] : [mine, theirs];
  if (!known) return later;
  // What stands below them has its own stamps.
  const plain = ({ subMenuItems, ...item }: MenuItem) => ({ ...item, holds: !!subMenuItems });
  const { holds, ...merged } = mergeChanges(plain(known), plain(later), plain(earlier));
  return { ...merged, ...(holds && { subMenuItems: later.subMenuItems ?? earlier.subMenuItems ?? [] }) };
}

/**
 * Brings together one's own list and that of the file, on which others work, too: of each entry the later edit counts.
 * `known` is the list as the file held it before: what is missing on one side since then was deleted there, and stays
 * so unless the other side edited it afterwards.
 */
export function mergeTree(mine: MenuItem[], theirs: MenuItem[], known: MenuItem[] = []): MenuItem[] {
  const find = (items: MenuItem[], { uuid }: MenuItem) => items.find((item) => item.uuid === uuid);
  const kept = mine.flatMap((item) => {
    const [other, old] = [find(theirs, item), find(known, item)];
    if (!other) return old && !isEdited(item, old) ? [] : [item];

    const winner = mergeItem(item, other, old);
    if (!winner.subMenuItems) return [winner];

    // Two people may have worked on different entries below it.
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
  /** The entry that it stands below. */
  parent: string;
}

const placesOf = (items: MenuItem[] = [], parent = ''): Place[] =>
  items.flatMap((item) => [{ item, parent }, ...placesOf(item.subMenuItems, item.uuid)]);

/**
 * The same for the whole menu. An entry that somebody took to another level while somebody else changed it stands only
 * where it went, as it is now.
 */
export function mergeMainMenu(mine: MenuItem[], theirs: MenuItem[], known: MenuItem[] = []): MenuItem[] {
  // Moved to another level it seems new there, though somebody else deleted it.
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
  // Two entries that went into each other would both be gone.
  return placesOf(all).length === uuids.size ? all : merged;
}

/** The menu of the file, with what was changed here since `known` was read from it. */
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

/** The same menu with each link changed, on whatever level and in whatever part of the page. */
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

/** The menu after a page got another address: its links lead there. Without one the page is gone, and so are they. */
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
