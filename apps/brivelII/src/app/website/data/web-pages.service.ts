import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { fullName, isDeletedMember } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { ContentBlock, PageLayout, SitePage } from '@common/wire/website';
import { WebPages } from './web-pages';

const TEN_MINUTES = 10 * MINUTE_MS;

/** The person who is editing a page. */
export interface PageHolder {
  /** Undefined if the person isn't a member any more. */
  contact?: Contact;
  /** For example "Gwenllian Prys-Abercrombie locked this file at 14:02:11 on Thu, 24 Dec 26" */
  text: string;
}

/** Manages the pages of the club's website and their texts. Only one person can edit a text at a time. */
@Injectable({ providedIn: 'root' })
export class WebPagesService extends WebPages {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  /**
   * Loads the text of a page, and locks it unless `readOnly` is true. If somebody else is editing the page, their lock
   * stays: see `lockUserId`. Returns false if the text belongs to another club; the person has seen an error then.
   * Throws if it can't be loaded.
   */
  async loadNLockTemplate(
    name: string,
    page: SitePage,
    { readOnly = false, isNew = false } = {},
  ): Promise<PageLayout | false> {
    const club = this.currentClub;
    const { userAccountId } = this.account.getCurrentUser();
    const found = isNew ? undefined : await this.readFile<PageLayout>(club, `${name}.json`);
    if (found === false) throw new Error('The text of the page could not be read');
    if (found && !(await this.isOfClub(found))) return false;
    if (readOnly) return found ?? plainLayout(page, userAccountId);
    if (found && !(await this.isFree(found))) return found;

    const layout: PageLayout = {
      ...(found ?? plainLayout(page, userAccountId)),
      lockUserId: userAccountId,
      lockTimeStamp: Date.now(),
    };
    const needsCopy = found && Date.now() - (found.lastBackup ?? 0) > TEN_MINUTES;
    const held = needsCopy ? { ...layout, lastBackup: Date.now() } : layout;
    if (!(await this.saveLayout(name, held))) throw new Error('The page could not be held');

    if (needsCopy && !this.account.isAutomatedBrowser) {
      void this.writer.write(club, this.writer.backupName(name), JSON.stringify(found));
    }
    return held;
  }

  /** Saves the text without the members' records, because everybody can read the file. */
  saveLayout(name: string, layout: PageLayout): Promise<boolean> {
    const subPages = layout.subPages.map((subPage) => ({
      ...subPage,
      blocks: subPage.blocks.map(plainBlock),
    }));
    return this.writer.write(this.currentClub, `${name}.json`, { ...layout, subPages });
  }

  /**
   * Saves a page with its text from `data.templateData`, and unlocks it if `clearLock` is true. Returns the saved page,
   * or false if somebody else has taken it over or deleted it. Throws if saving fails, and keeps the lock then. If
   * `before` is given, other people's changes of the page's record are kept. `isQuiet` hides the message that the page
   * was lost, for people who haven't changed anything.
   */
  async savePageNLayout(
    page: SitePage,
    clearLock = false,
    before?: SitePage,
    isQuiet = false,
  ): Promise<SitePage | false> {
    const { templateData, srcUrl } = page.data as { templateData?: PageLayout; srcUrl?: string };
    let saved = page;
    let open: PageLayout | undefined;
    if (templateData && srcUrl) {
      if (!(await this.holdsLock(srcUrl, templateData, isQuiet))) return false;
      open = { ...templateData, club: this.currentClub.club };
      if (!(await this.saveLayout(srcUrl, open))) throw new Error('The text was not saved');
      saved = { ...page, authorId: page.authorId || templateData.authorId };
    }
    if (saved.data.tags && saved.contactLabelIds) {
      const ids = saved.data.tags.flatMap(({ tagDataId }) => tagDataId ?? []);
      saved = { ...saved, contactLabelIds: [...new Set(ids)] };
    }
    const stored = await this.savePage(saved, before);
    if (!stored && this.leftDeleted.has(page.uuid)) return false;
    if (!stored) throw new Error('The page was not saved');

    // Unlock the page only at the end. If saving fails, the person continues to edit, and nobody else may take over the
    // page.
    if (clearLock && open && srcUrl) {
      const free = { ...open, lockUserId: undefined, lockTimeStamp: undefined };
      if (!(await this.saveLayout(srcUrl, free))) throw new Error('The page was not let go of');
    }
    return stored;
  }

  /** Unlocks a page without changes. Returns false if somebody else has taken it over. */
  async letGo({ data }: SitePage): Promise<boolean> {
    const { templateData, srcUrl } = data as { templateData?: PageLayout; srcUrl?: string };
    if (!templateData || !srcUrl) return true;
    if (!(await this.holdsLock(srcUrl, templateData, true))) return false;

    const free = { ...templateData, lockUserId: undefined, lockTimeStamp: undefined };
    if (!(await this.saveLayout(srcUrl, free))) throw new Error('The page was not let go of');
    return true;
  }

  /** Whether the page can be edited again. */
  async isLetGo(name: string): Promise<boolean> {
    const found = await this.readFile<PageLayout>(this.currentClub, `${name}.json`);
    return !!found && this.isFree(found);
  }

  /** Whether somebody else is editing the page. */
  async isWrittenByOthers({ data: { srcUrl } }: SitePage): Promise<boolean> {
    const found = srcUrl && (await this.readFile<PageLayout>(this.currentClub, `${srcUrl}.json`));
    return !!found && !(await this.isFree(found));
  }

  private async holdsLock(
    name: string,
    { lockUserId, lockTimeStamp }: PageLayout,
    isQuiet: boolean,
  ): Promise<boolean> {
    const found = await this.readFile<PageLayout>(this.currentClub, `${name}.json`);
    if (found === false) throw new Error('The text of the page could not be read');
    // The author of a deleted report can no longer read its text. The server reports the deletion when the record is
    // saved.
    if (!found) return true;
    if (!(await this.isOfClub(found))) return false;

    const isTheirs = found.lockUserId === this.account.getCurrentUser().userAccountId;
    // The person may have continued to edit the page on another device.
    if (isTheirs && (!lockUserId || found.lockTimeStamp === lockTimeStamp)) return true;

    if (!isQuiet) {
      await this.tellLost(found, isTheirs);
    }
    return false;
  }

  private async isOfClub({ club }: PageLayout): Promise<boolean> {
    const code = (text: string) => this.badCharactersRemoved(text);
    const here = code(this.currentClub.club);
    if (!club || code(club) === here) return true;

    const message = `${this.language.text('website.lock.mismatchMore')} ${code(club)} : ${here}`;
    void this.alerts.showMessage('website.lock.mismatch', message);
    return false;
  }

  /**
   * A page counts as free if the person who locked it is offline on all devices, or has left the club. If the server
   * can't be reached, it counts as locked.
   */
  private async isFree({ lockUserId }: PageLayout): Promise<boolean> {
    if (!lockUserId || lockUserId === this.account.getCurrentUser().userAccountId) return true;
    const answer = await this.addressBook.connectedDevices(lockUserId);
    return answer ? !answer.connectedDevices.deviceKeys.length : this.hasLeft(lockUserId);
  }

  private async hasLeft(userAccountId: number): Promise<boolean> {
    try {
      // The server also returns former members.
      const contact = await this.addressBook.requestContact(userAccountId);
      return !contact || isDeletedMember(contact);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /** Describes who is editing a page, and since when. */
  async holderOf({ lockUserId, lockTimeStamp = 0 }: PageLayout): Promise<PageHolder> {
    const [contact] = lockUserId ? await this.addressBook.getMissingContact(lockUserId) : [];
    const text = this.language.text('website.lock.by', {
      name: contact ? fullName(contact) : this.language.text('website.lock.unknown'),
      time: this.dates.toFormat(lockTimeStamp, 'HH:mm:ss'),
      date: this.dates.toFormat(lockTimeStamp, 'ccc, d LLL yy'),
    });
    return { contact, text };
  }

  private async tellLost(layout: PageLayout, isOneself: boolean): Promise<void> {
    if (isOneself) {
      void this.alerts.showMessage('website.lock.elsewhere', 'website.lock.elsewhereMore');
      return;
    }
    const holder = layout.lockUserId ? `${(await this.holderOf(layout)).text}. ` : '';
    void this.alerts.showMessage('website.lock.lost', holder + this.language.text('website.lock.kept'));
  }

  protected async wantsBack({ title, pageName, template, deletorId = 0 }: SitePage): Promise<boolean> {
    const [contact] = deletorId ? await this.addressBook.getMissingContact(deletorId) : [];
    const name = contact ? fullName(contact) : this.language.text('website.deleted.somebody');
    const question = this.language.text('website.deleted.more', { name, page: title || pageName });
    // The page's menu entry was deleted, too.
    const menu = template === 'News article' ? '' : ` ${this.language.text('website.deleted.menu')}`;
    const message = question + menu;
    const ways = ['website.deleted.restore', 'website.deleted.leave'] as const;
    return this.alerts.confirm('website.deleted.header', message, ...ways, { backdropDismiss: false });
  }
}

function plainLayout({ template }: SitePage, authorId: number): PageLayout {
  return { layout: template === 'Information' ? 'Information' : 'News', authorId, subPages: [] };
}

function plainBlock(block: ContentBlock): ContentBlock {
  if (block.type !== 'CONTACTS' || !Array.isArray(block.blockData)) return block;
  const blockData = block.blockData.map((entry) => {
    const { contact, ...plain } = entry as typeof entry & { contact?: unknown };
    void contact;
    return plain;
  });
  return { ...block, blockData };
}
