import { inject, Injectable, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { NetworkService } from '@app/platform/data/network.service';
import { firstDefinedValue } from '@common/loadable';
import { websiteLanguage, websiteLookKey } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { MenuItem, SiteFooter, SiteHeader, SiteMenu } from '@common/wire/website';
import { BehaviorSubject, filter, firstValueFrom, type Observable, skip } from 'rxjs';
import { followPage, mapLinks, mergeMenu, mergeTree, plainFooter, plainHeader } from './menu-tree';
import { SiteData } from './site-data';
import { isWebAddress } from './site-links';

/**
 * The part of the website that has changed, to render it again. After a page was saved, this is the page's template.
 */
export type SiteChange = 'settings' | 'header' | 'footer' | 'menu' | 'sponsors' | 'reels' | (string & {});

/** Manages the menu, the header and the footer of the club's website. Several people can edit them at the same time. */
@Injectable({ providedIn: 'root' })
export class WebMenuService extends SiteData<SiteMenu> {
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly labels = inject(ContactLabelService);

  readonly menuChangesSubject = new BehaviorSubject<SiteChange | undefined>(undefined);
  readonly menuChanges: Observable<SiteChange | undefined> = this.menuChangesSubject;

  /** The file's content when it was last loaded or saved. */
  private known?: SiteMenu;
  private readonly moved = new Set<string>();
  /** True if there are changes of the main menu that couldn't be saved yet. */
  readonly isUnsaved = signal(false);

  constructor() {
    super();
    this.clubs.currentClubChanges.subscribe(() => this.isUnsaved.set(false));
    inject(NetworkService)
      .connected.pipe(skip(1), filter(Boolean))
      .subscribe(() => this.isUnsaved() && void this.save());
  }

  getViewMenu(): Observable<SiteMenu | undefined> {
    return this.view();
  }

  /** Changes the main menu without saving it. Call `save` afterwards. */
  change(mainMenu: MenuItem[]): void {
    if (this.held.value) {
      this.held.next({ ...this.held.value, mainMenu });
    }
  }

  /** Saves the default menu if a new website has none yet. Returns false if this fails. */
  async begin(): Promise<boolean> {
    await this.load();
    const menu = this.held.value;
    if (menu?.editedTimestamp !== -1 || menu.lastPublishedTimestamp) return !!menu;
    return this.write(undefined, (latest) => ({ ...latest, editedTimestamp: Date.now() }));
  }

  /** Replaces an entry of the top level, without saving it. */
  update(item: MenuItem): void {
    this.change((this.held.value?.mainMenu ?? []).map((other) => (other.uuid === item.uuid ? item : other)));
  }

  /**
   * Saves the main menu. `removed` is the id of a top-level entry to delete. Returns whether it was successful, like
   * the other methods.
   */
  save(removed = ''): Promise<boolean> {
    return this.write('menu', (menu) => ({
      ...menu,
      mainMenu: menu.mainMenu.filter(({ uuid }) => uuid !== removed),
    }));
  }

  saveSettings(settings: SiteMenu['settings']): Promise<boolean> {
    return this.write('settings', (menu) => ({ ...menu, settings, lookEditedTimestamp: Date.now() }));
  }

  /** Marks all pages as unpublished after a change of the website's design. */
  async lookChanged(): Promise<boolean> {
    if (!this.held.value) {
      await this.load();
    }
    // The website isn't published yet.
    if (!this.held.value?.lastPublishedTimestamp) return true;
    const now = Date.now();
    return this.write(undefined, (menu) => ({ ...menu, editedTimestamp: now, lookEditedTimestamp: now }));
  }

  /**
   * Saves the header, and keeps what others have changed since `before`. If both have changed the same field, this
   * change wins.
   */
  saveHeader(header: SiteHeader, before?: SiteHeader): Promise<boolean> {
    const save = (other: SiteHeader, now: SiteHeader) => this.saveHeader(other, now);
    const saving = this.write('header', (menu) => ({
      ...menu,
      header: {
        ...this.merge('header', before, header, menu.header, save),
        lastEditedTimestamp: Date.now(),
      },
      // The website's name is part of every page's title, so all pages have to be published again.
      ...(header.header !== menu.header.header && { lookEditedTimestamp: Date.now() }),
    }));
    return this.noted(saving, header, before);
  }

  saveFooter(footer: SiteFooter, before?: SiteFooter): Promise<boolean> {
    const save = (other: SiteFooter, now: SiteFooter) => this.saveFooter(other, now);
    const saving = this.write('footer', (menu) => ({
      ...menu,
      footer: {
        ...this.merge('footer', before, footer, menu.footer, save),
        lastEditedTimestamp: Date.now(),
      },
    }));
    return this.noted(saving, footer, before);
  }

  /**
   * Updates the menu's links after a page has moved. Without `to`, the page was deleted and its links are removed.
   * Returns whether there were any.
   */
  async follow(from: string, to?: string): Promise<boolean> {
    if (!this.writer.mayEdit(this.clubs.getCurrentClub())) return false;

    if (!this.held.value) {
      await this.load();
    }
    const menu = this.held.value;
    if (!menu || followPage(menu, from, to) === menu) return false;
    if (!(await this.write(undefined, (latest) => followPage(latest, from, to)))) return false;

    for (const part of ['menu', 'header', 'footer']) {
      this.menuChangesSubject.next(part);
    }
    return true;
  }

  /** The time of the last change, or -1 for the default menu of a new website. */
  async editedAt(): Promise<number | undefined> {
    await this.load();
    return this.held.value?.editedTimestamp;
  }

  /**
   * Marks the parts that all pages share as published. `built` is the time of the published version: if the menu was
   * changed since, it stays unpublished. After a change of the design, this also needs `withPages`.
   */
  setPublished(built: number | undefined, withPages: boolean): Promise<boolean> {
    const publishedLook = websiteLookKey(this.clubs.getCurrentClub());
    return this.write(undefined, (menu) => {
      const { editedTimestamp, lookEditedTimestamp = 0, lastPublishedTimestamp: last = 0 } = menu;
      const isLate = !!built && built > 0 && editedTimestamp !== built;
      if (last && (isLate || (!withPages && lookEditedTimestamp > last))) return menu;
      const lastPublishedTimestamp = isLate ? editedTimestamp - 1 : Math.max(Date.now(), editedTimestamp);
      return { ...menu, lastPublishedTimestamp, publishedLook };
    });
  }

  /** Replaces the menu with the default one after a confirmation. Returns true if this was done. */
  async resetMenu(): Promise<boolean> {
    if (!(await this.alerts.confirm('website.menu.reset', 'website.menu.resetSure', 'website.reset')))
      return false;
    const club = this.clubs.getCurrentClub();
    return this.turns.run(async () => {
      const menu = await this.readDefault(club);
      if (!menu || !this.isCurrent(club)) return this.notSaved();

      const saved = { ...menu, editedTimestamp: Date.now(), club: club.club };
      if (!(await this.writer.write(club, 'menu.json', saved))) return this.notSaved();

      this.known = saved;
      if (this.isCurrent(club)) {
        this.held.next(saved);
      }
      return true;
    });
  }

  /** In each new season, teams continue as copies. This updates a link to the latest copy. */
  checkTeamNSwap(item: MenuItem, labels: readonly ContactLabel[]): MenuItem {
    const id = item.pageData?.contactLabelId;
    const next = labels.find(({ contactLabelId }) => contactLabelId === id)?.newSeasonId;
    if (!next || next < 1) return item;
    const page = item.page.includes('teams/team/') ? `teams/team/${next}` : item.page;
    return { ...item, page, pageData: { contactLabelId: next }, lastEditedTimestamp: Date.now() };
  }

  /** Adds the website's name to a title, unless the title already contains it. */
  pageTitle(title: string): string {
    const site = this.held.value?.header.header || this.clubs.getCurrentClub().title;
    return title.toLowerCase().includes(site.toLowerCase()) ? title : `${title} | ${site}`;
  }

  titleTags(title: string, description: string): string {
    const [name, about] = [escapeMarkup(title), escapeMarkup(description)];
    return [
      `<meta name="description" content="${about}">`,
      `<title>${name}</title>`,
      `<meta property="og:title" content="${name}">`,
      `<meta name="twitter:title" content="${name}">`,
      `<meta property="og:description" content="${about}">`,
      `<meta name="twitter:description" content="${about}">`,
    ].join('\n');
  }

  readonly isValidHttpUrl = isWebAddress;

  readonly mergeTree = mergeTree;

  protected async read(club: ClubRecord): Promise<boolean> {
    const menu = await this.readFile<SiteMenu>(club, 'menu.json');
    if (!this.isCurrent(club) || menu === false) return false;
    if (!menu) {
      await this.loadDefault(club);
      return false;
    }

    this.take(menu);
    void this.moveToNewSeason(club);
    void this.followClub(club, menu);
    return true;
  }

  /** Marks all pages as unpublished if the club's name, crest or colours have changed since they were published. */
  private async followClub(club: ClubRecord, menu: SiteMenu): Promise<void> {
    const { publishedLook, lookEditedTimestamp = 0, lastPublishedTimestamp = 0 } = menu;
    const isOther = !!publishedLook && publishedLook !== websiteLookKey(club);
    if (isOther && lookEditedTimestamp <= lastPublishedTimestamp && this.writer.mayEdit(club)) {
      await this.lookChanged();
    }
  }

  private take(menu: SiteMenu): void {
    const theirs = whole(menu);
    const mine = this.held.value;
    const merged = mine ? mergeMenu(mine, theirs, this.known) : theirs;
    this.known = theirs;
    this.held.next(merged);
  }

  /**
   * Loads the default menu for a new website. If an existing website has lost its menu, the webmaster is asked first.
   */
  private async loadDefault(club: ClubRecord): Promise<void> {
    // Keep the existing menu, because it may contain unsaved changes.
    if (this.held.value) return;
    if (!this.writer.mayEdit(club) && !this.writer.isDrawing) return;
    if (club.sitesData?.pagesBackupTime && !this.writer.isDrawing) {
      const ways = { reset: 'website.reset', cancel: 'website.tryAgain' };
      const asked = this.alerts.ask('website.menu.lost', 'website.menu.lostMore', ways);
      return void asked.then((way) => way && this.resetMenu());
    }

    const menu = await this.readDefault(club);
    if (!menu || !this.isCurrent(club)) return;

    // If another webmaster saves the first menu, only the changes made here are merged into theirs.
    this.known = menu;
    this.held.next(menu);
  }

  private async readDefault(club: ClubRecord): Promise<SiteMenu | undefined> {
    if (!this.writer.mayEdit(club) && !this.writer.isDrawing) return undefined;
    try {
      const address = `/brivel/webDefault/menu.json?dt=${Date.now()}&language=${websiteLanguage(club)}`;
      const plain = JSON.parse(await firstValueFrom(this.http.absoluteGetText(address))) as SiteMenu;
      // The ids are always the same, so that the changes of two webmasters can be merged.
      const mainMenu = plain.mainMenu.map((item, place) => ({
        ...item,
        uuid: item.uuid || `begun-${place}`,
      }));
      return { ...whole({ ...plain, mainMenu }), editedTimestamp: -1 };
    } catch (error) {
      console.warn('The menu of a new site could not be read', error);
      return undefined;
    }
  }

  /**
   * Applies a change to the latest file, so that other people's changes are kept. If `part` is missing, no error is
   * shown.
   */
  private write(part: SiteChange | undefined, edit: (menu: SiteMenu) => SiteMenu): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    return this.turns.run(async () => {
      const refused = () => {
        if (part === 'menu' && this.isCurrent(club)) {
          this.isUnsaved.set(true);
        }
        return part ? this.notSaved() : false;
      };
      if (!this.held.value) {
        await this.load();
      }
      if (!this.isCurrent(club) || !this.held.value) return refused();

      const latest = await this.readFile<SiteMenu>(club, 'menu.json');
      const isNew = this.held.value?.editedTimestamp === -1;
      if (!this.isCurrent(club) || latest === false || (!latest && !isNew)) return refused();

      if (latest) {
        this.take(latest);
      }
      const before = this.held.value;
      const menu = edit(before);
      const saved = { ...menu, ...(part && { editedTimestamp: Date.now() }), club: club.club };
      if (!(await this.writer.write(club, 'menu.json', saved, latest))) return refused();
      if (!this.isCurrent(club)) return true;

      // The person may have made more changes during the request.
      const now = this.held.value;
      this.known = saved;
      this.held.next(now === before ? saved : mergeMenu(now, saved, before));
      this.isUnsaved.set(false);
      if (part) {
        this.menuChangesSubject.next(part);
      }
      return true;
    });
  }

  private async moveToNewSeason(club: ClubRecord): Promise<void> {
    if (this.moved.has(club.club) || !this.writer.mayEdit(club)) return;

    this.moved.add(club.club);
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    if (!this.isCurrent(club) || !this.held.value) return;

    let isMoved = false;
    const move = (menu: SiteMenu) =>
      mapLinks(menu, (item) => {
        const now = this.checkTeamNSwap(item, labels);
        isMoved ||= now !== item;
        return now;
      });
    move(this.held.value);
    if (isMoved) {
      await this.write(undefined, move);
    }
  }
}

/** Adds fields that are missing in old files, and ids that are missing in the default menu. */
function whole(menu: SiteMenu): SiteMenu {
  const named = (items: MenuItem[] = []): MenuItem[] =>
    items.map((item, place) => ({
      ...item,
      uuid: item.uuid || crypto.randomUUID(),
      orderIndex: item.orderIndex ?? place,
      ...(item.subMenuItems && { subMenuItems: named(item.subMenuItems) }),
    }));
  return {
    ...menu,
    mainMenu: named(menu.mainMenu),
    header: { ...plainHeader(), ...menu.header },
    footer: { ...plainFooter(), ...menu.footer },
  };
}
