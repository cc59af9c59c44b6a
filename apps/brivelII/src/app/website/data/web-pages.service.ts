import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { fullName, isDeletedMember } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { ContentBlock, PageLayout, SitePage } from '@common/wire/website';
import { WebPages } from './web-pages';

const BACKUP_INTERVAL_MS = 10 * MINUTE_MS;

/** The person who is editing a page. */
export interface LockHolder {
  /** Undefined if this person isn't a member any more. */
  contact?: Contact;
  /** For example "Gwenllian Prys-Abercrombie locked this file at 14:02:11 on Thu, 24 Dec 26" */
  text: string;
}

/** Manages the pages of the club's website and their texts. Only one person can edit a text at a time. */
@Service()
export class WebPagesService extends WebPages {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);

  /**
   * Loads the text of a page, and locks it unless `readOnly` is true. If somebody else is editing the page,
   * `lockUserId` is the id of that person. If the text belongs to another club, shows an error and returns false.
   * Throws if the text can't be loaded.
   */
  async loadNLockTemplate(
    name: string,
    page: SitePage,
    { readOnly = false, isNew = false } = {},
  ): Promise<PageLayout | false> {
    const club = this.currentClub;
    const { userAccountId } = this.account.getCurrentUser();
    const storedLayout = isNew ? undefined : await this.readFile<PageLayout>(club, `${name}.json`);
    if (storedLayout === false) throw new Error('The text of the page could not be read');
    if (storedLayout && !(await this.checkClubOfLayout(storedLayout))) return false;
    if (readOnly) return storedLayout ?? createEmptyLayout(page, userAccountId);
    if (storedLayout && !(await this.isUnlocked(storedLayout))) return storedLayout;

    const lockedLayout: PageLayout = {
      ...(storedLayout ?? createEmptyLayout(page, userAccountId)),
      lockUserId: userAccountId,
      lockTimeStamp: Date.now(),
    };
    const lastBackupAt = storedLayout?.lastBackup ?? 0;
    const needsBackup = !!storedLayout && Date.now() - lastBackupAt > BACKUP_INTERVAL_MS;
    if (needsBackup) {
      lockedLayout.lastBackup = Date.now();
    }
    const isLocked = await this.saveLayout(name, lockedLayout);
    if (!isLocked) throw new Error('The page could not be locked');

    if (needsBackup && !this.account.isAutomatedBrowser) {
      void this.writer.writeFile(club, this.writer.backupFileName(name), JSON.stringify(storedLayout));
    }
    return lockedLayout;
  }

  /** Saves the text without the members' records, because everybody can read the file. */
  saveLayout(name: string, layout: PageLayout): Promise<boolean> {
    const subPages = layout.subPages.map((subPage) => ({
      ...subPage,
      blocks: subPage.blocks.map(withoutMemberRecords),
    }));
    return this.writer.writeFile(this.currentClub, `${name}.json`, { ...layout, subPages });
  }

  /**
   * Saves a page with its text from `data.templateData`, and then unlocks it if `clearLock` is true. Returns false if
   * somebody else has taken over or deleted the page, and throws if saving fails. If `before` is given, other people's
   * changes of the page's record are kept. `isQuiet` hides the message that somebody else has taken over the page.
   */
  async savePageNLayout(
    page: SitePage,
    clearLock = false,
    { before, isQuiet = false }: { before?: SitePage; isQuiet?: boolean } = {},
  ): Promise<SitePage | false> {
    const { templateData, srcUrl } = page.data as { templateData?: PageLayout; srcUrl?: string };
    const layout = templateData ? { ...templateData, club: this.currentClub.club } : undefined;
    let pageToSave = page;
    if (layout && srcUrl) {
      if (!(await this.checkOwnLock(srcUrl, layout, { isQuiet }))) return false;

      const isTextSaved = await this.saveLayout(srcUrl, layout);
      if (!isTextSaved) throw new Error('The text was not saved');
      pageToSave = { ...page, authorId: page.authorId || layout.authorId };
    }
    const { tags } = pageToSave.data;
    if (tags && pageToSave.contactLabelIds) {
      const taggedIds = tags.flatMap(({ tagDataId }) => tagDataId ?? []);
      pageToSave = { ...pageToSave, contactLabelIds: [...new Set(taggedIds)] };
    }
    const savedPage = await this.savePage(pageToSave, before);
    if (!savedPage) {
      const staysDeleted = this.pagesLeftDeleted.has(page.uuid);
      if (staysDeleted) return false;
      throw new Error('The page was not saved');
    }

    // Unlock the page only at the end. If saving fails, the person continues to edit, and nobody else may take over the
    // page.
    if (clearLock && layout && srcUrl) {
      await this.saveUnlockedLayout(srcUrl, layout);
    }
    return savedPage;
  }

  private async saveUnlockedLayout(name: string, layout: PageLayout): Promise<void> {
    const unlockedLayout = { ...layout, lockUserId: undefined, lockTimeStamp: undefined };
    const isSaved = await this.saveLayout(name, unlockedLayout);
    if (!isSaved) throw new Error('The page was not unlocked');
  }

  /** Unlocks a page whose text wasn't changed. Returns false if somebody else has taken over the page. */
  async unlockPage({ data }: SitePage): Promise<boolean> {
    const { templateData, srcUrl } = data as { templateData?: PageLayout; srcUrl?: string };
    if (!templateData || !srcUrl) return true;

    const hasOwnLock = await this.checkOwnLock(srcUrl, templateData, { isQuiet: true });
    if (!hasOwnLock) return false;

    await this.saveUnlockedLayout(srcUrl, templateData);
    return true;
  }

  /** Whether nobody else is editing the page any more. */
  async canBeEdited(name: string): Promise<boolean> {
    const layout = await this.readFile<PageLayout>(this.currentClub, `${name}.json`);
    return !!layout && this.isUnlocked(layout);
  }

  async isEditedByOthers({ data: { srcUrl } }: SitePage): Promise<boolean> {
    // Without this field, the page has no text that somebody could edit.
    if (!srcUrl) return false;

    const layout = await this.readFile<PageLayout>(this.currentClub, `${srcUrl}.json`);
    if (!layout) return false;
    const isUnlocked = await this.isUnlocked(layout);
    return !isUnlocked;
  }

  /**
   * Checks whether the person still has the lock with which they opened the page. If somebody else has taken over the
   * page, returns false and shows a message, unless `isQuiet` is true.
   */
  private async checkOwnLock(
    name: string,
    openedLayout: PageLayout,
    { isQuiet }: { isQuiet: boolean },
  ): Promise<boolean> {
    const storedLayout = await this.readFile<PageLayout>(this.currentClub, `${name}.json`);
    if (storedLayout === false) throw new Error('The text of the page could not be read');
    // If a report was deleted, its author can't read the text any more. The person learns about this when the record is
    // saved.
    if (!storedLayout) return true;
    if (!(await this.checkClubOfLayout(storedLayout))) return false;

    const isLockedByMe = storedLayout.lockUserId === this.account.getCurrentUser().userAccountId;
    // The person may have continued to edit the page on another device, which has a newer lock.
    const isSameLock = !openedLayout.lockUserId || storedLayout.lockTimeStamp === openedLayout.lockTimeStamp;
    if (isLockedByMe && isSameLock) return true;

    if (!isQuiet) {
      await this.showTakenOver(storedLayout, isLockedByMe);
    }
    return false;
  }

  /** Returns false and shows an error if a text belongs to another club. */
  private async checkClubOfLayout({ club }: PageLayout): Promise<boolean> {
    if (!club) return true;

    const layoutClub = this.badCharactersRemoved(club);
    const currentClub = this.badCharactersRemoved(this.currentClub.club);
    if (layoutClub === currentClub) return true;

    const message = `${this.language.text('website.lock.mismatchMore')} ${layoutClub} : ${currentClub}`;
    void this.alerts.showMessage('website.lock.mismatch', message);
    return false;
  }

  /**
   * Whether nobody else is editing the page. A lock doesn't count if its owner is offline on all devices, or has left
   * the club. If the server can't be reached, the page counts as locked.
   */
  private async isUnlocked({ lockUserId }: PageLayout): Promise<boolean> {
    const isLockedByMe = lockUserId === this.account.getCurrentUser().userAccountId;
    if (!lockUserId || isLockedByMe) return true;

    const reply = await this.addressBook.connectedDevices(lockUserId);
    if (!reply) return this.hasLeftClub(lockUserId);
    const isOnline = reply.connectedDevices.deviceKeys.length > 0;
    return !isOnline;
  }

  private async hasLeftClub(userAccountId: number): Promise<boolean> {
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
  async describeLockHolder({ lockUserId, lockTimeStamp = 0 }: PageLayout): Promise<LockHolder> {
    const [contact] = lockUserId ? await this.addressBook.getMissingContact(lockUserId) : [];
    const text = this.language.text('website.lock.by', {
      name: contact ? fullName(contact) : this.language.text('website.lock.unknown'),
      time: this.dates.toFormat(lockTimeStamp, 'HH:mm:ss'),
      date: this.dates.toFormat(lockTimeStamp, 'ccc, d LLL yy'),
    });
    return { contact, text };
  }

  /** Tells the person that somebody else, or they themselves on another device, have taken over the page. */
  private async showTakenOver(layout: PageLayout, isLockedByMe: boolean): Promise<void> {
    if (isLockedByMe) {
      void this.alerts.showMessage('website.lock.elsewhere', 'website.lock.elsewhereMore');
      return;
    }

    let message = this.language.text('website.lock.kept');
    if (layout.lockUserId) {
      const lockHolder = await this.describeLockHolder(layout);
      message = `${lockHolder.text}. ${message}`;
    }
    void this.alerts.showMessage('website.lock.lost', message);
  }

  protected async confirmRestoring({ title, pageName, template, deletorId = 0 }: SitePage): Promise<boolean> {
    const [contact] = deletorId ? await this.addressBook.getMissingContact(deletorId) : [];
    const name = contact ? fullName(contact) : this.language.text('website.deleted.somebody');
    let message = this.language.text('website.deleted.more', { name, page: title || pageName });
    // Articles aren't in the menu. For all other pages, mention that their menu entry was deleted, too.
    if (template !== 'News article') {
      message += ` ${this.language.text('website.deleted.menu')}`;
    }
    return this.alerts.confirm(
      'website.deleted.header',
      message,
      'website.deleted.restore',
      'website.deleted.leave',
      { backdropDismiss: false },
    );
  }
}

function createEmptyLayout({ template }: SitePage, authorId: number): PageLayout {
  const layout = template === 'Information' ? 'Information' : 'News';
  return { layout, authorId, subPages: [] };
}

/** Removes the members' records from a block that lists members. Only their ids and the webmaster's texts stay. */
function withoutMemberRecords(block: ContentBlock): ContentBlock {
  if (block.type !== 'CONTACTS' || !Array.isArray(block.blockData)) return block;

  const blockData = block.blockData.map((entry) => {
    const { contact, ...entryWithoutRecord } = entry as typeof entry & { contact?: unknown };
    void contact;
    return entryWithoutRecord;
  });
  return { ...block, blockData };
}
