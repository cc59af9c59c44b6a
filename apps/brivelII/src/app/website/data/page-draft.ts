import { computed, DestroyRef, inject, Service, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AppStateService } from '@app/platform/data/app-state.service';
import { NetworkService } from '@app/platform/data/network.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { mergeChanges } from '@common/merge-changes';
import type { PageLayout, SitePage } from '@common/wire/website';
import { filter } from 'rxjs';
import { DelayedSave } from './delayed-save';
import { PageContent } from './page-content';
import { PageLocksService } from './page-locks.service';
import { RoPublishService } from './ro-publish.service';
import { TaskQueue } from './task-queue';
import { serializeText, UnsavedPagesService } from './unsaved-pages.service';
import { createBuiltInTag, createLayoutName } from './web-pages';
import { type LockHolder, WebPagesService } from './web-pages.service';

const SAVE_RETRY_DELAY_MS = 15_000;
/** While somebody else is editing the page, how often to check whether they have finished. */
const LOCK_CHECK_INTERVAL_MS = 10_000;

/**
 * Loads and saves the page that is open in the page editor. Nobody else can edit the page in the meantime.
 * Each editor provides its own instance.
 */
@Service({ autoProvided: false })
export class PageDraft {
  private readonly content = inject(PageContent);
  private readonly account = inject(UserAccountService);
  private readonly pageLocks = inject(PageLocksService);
  private readonly network = inject(NetworkService);
  private readonly sitePages = inject(RoPublishService);
  private readonly webPages = inject(WebPagesService);
  private readonly toasts = inject(ToastService);
  private readonly unsavedPages = inject(UnsavedPagesService);

  /** Set while somebody else is editing the page. The page is read-only then. */
  readonly otherEditor = signal<LockHolder | undefined>(undefined);

  private readonly savedAt = signal(0);
  private readonly saveFailure = signal<'offline' | 'refused' | undefined>(undefined);
  /** "saving", the reason why saving failed, or the time of the last save. */
  readonly saveState = computed(() => {
    const failure = this.saveFailure();
    if (failure) return failure;
    return this.saver.isPending() ? 'saving' : this.savedAt();
  });
  /** True if somebody else has taken over the page. A message has already told the person about it. */
  readonly isTakenOver = signal(false);
  /** True after the editor was closed or somebody else has taken over the page. Nothing may be saved any more. */
  private isClosed = false;

  private readonly saver = new DelayedSave(() => this.saveAutomatically());
  /** Sends only one save at a time, so that the request that also unlocks the page is always the last one. */
  private readonly saveQueue = new TaskQueue();
  private hasSavedChanges = false;
  private isFinishing = false;
  private retryTimer?: ReturnType<typeof setTimeout>;
  /** The page's text when it was last loaded or saved. */
  private savedText = '';
  /** The page's record when it was last loaded or saved. */
  private savedPage?: SitePage;
  private isStoredOnDevice = false;
  /** The lock that prevents other windows on this device from unlocking the page. `end` releases this lock. */
  private deviceLock?: { name: string; end: () => Promise<void> };

  constructor() {
    // The phone may close this app while the person uses another one.
    inject(AppStateService)
      .paused.pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => void this.saver.saveNow());
    this.content.changes.subscribe(() => {
      if (!this.otherEditor()) {
        this.saver.schedule();
      }
    });
    inject(DestroyRef).onDestroy(() => this.saveAndUnlockOnDestroy());
  }

  /** Saves and unlocks the page if the editor is closed without `finish()`, for example by a tap on a notification. */
  private saveAndUnlockOnDestroy(): void {
    clearTimeout(this.retryTimer);
    const hasNothingToSave = this.isClosed || this.otherEditor() || !this.content.page();
    if (hasNothingToSave) {
      this.isClosed = true;
      void this.saveQueue.run(() => this.unlock());
      return;
    }

    this.isFinishing = true;
    void this.save({ unlocksPage: true })
      .catch((error: unknown) => console.warn('The page was not saved', error))
      .finally(() => {
        this.saver.cancel();
        void this.unlock();
      });
  }

  /** Whether the page was changed since it was opened. */
  get isChanged(): boolean {
    return this.hasSavedChanges || this.saver.isPending();
  }

  /**
   * Opens a page for editing. Shows an error and returns false if the server refuses, and throws if the page can't be
   * loaded.
   */
  async open(requestedPage: SitePage): Promise<boolean> {
    const latestPage = await this.reloadIfEmpty(requestedPage);
    const page = await this.addMissingData(latestPage);
    if (!page) return false;

    const lockedPage = await this.lockOnDevice(page);
    const isNew = !latestPage.data.srcUrl;
    const layout = await this.webPages.loadNLockTemplate(lockedPage.srcUrl, page, { isNew });
    if (!layout) return false;

    this.savedText = serializeText(layout);
    const canEdit = layout.lockUserId === this.account.getCurrentUser().userAccountId;
    if (canEdit) {
      await this.pageLocks.rememberLock({ ...lockedPage, lockTimeStamp: layout.lockTimeStamp ?? 0 });
    }
    if (this.isClosed) {
      // The person left before the page was loaded, so unlock it for others.
      await this.unlock();
      return true;
    }

    if (canEdit) {
      const restoredPage = await this.unsavedPages.restoreChanges({ page, layout });
      this.isStoredOnDevice = !!restoredPage;
      this.showPage(restoredPage ?? { page, layout }, canEdit);
    } else {
      this.otherEditor.set(await this.webPages.describeLockHolder(layout));
      this.retryTimer = setTimeout(() => void this.openIfUnlocked(), LOCK_CHECK_INTERVAL_MS);
      this.showPage({ page, layout }, canEdit);
    }
    return true;
  }

  /** Loads the page again if it had no text, because somebody else may have started to write it. */
  private async reloadIfEmpty(page: SitePage): Promise<SitePage> {
    const hasText = !!page.data.srcUrl;
    const isStored = page.sitesPageId >= 1;
    return isStored && !hasText ? this.reloadPage(page) : page;
  }

  /**
   * Adds missing data to the page, such as the name of the file for its text, and saves the page. Returns false if the
   * server refuses.
   */
  private async addMissingData(latestPage: SitePage): Promise<SitePage | false> {
    this.savedPage = latestPage;
    const isArticle = ['News article', 'News'].includes(latestPage.template);
    const page: SitePage =
      latestPage.template === 'News' ? { ...latestPage, template: 'News article' } : latestPage;
    const { srcUrl, createdTimestamp } = latestPage.data;
    const isComplete = srcUrl && (createdTimestamp || !isArticle);
    if (isComplete) return page;

    const isNewArticle = isArticle && !srcUrl;
    // A new article is tagged as news, and stays a draft until it is made live.
    const newArticleData = { tags: [createBuiltInTag('News'), createBuiltInTag('Article')], isDraft: true };
    const data = {
      ...(isNewArticle && newArticleData),
      ...latestPage.data,
      srcUrl: srcUrl ?? createLayoutName(latestPage.url),
      createdTimestamp: createdTimestamp ?? Date.now(),
    };
    const storedPage = await this.webPages.savePage({ ...page, data }, latestPage);
    if (storedPage) {
      this.savedPage = storedPage;
    }
    return storedPage;
  }

  /**
   * Marks the page as being edited, so that no other window on this device unlocks it. Returns the data with which
   * `PageLocksService` can unlock the page later.
   */
  private async lockOnDevice({ data: { srcUrl = '' } }: SitePage) {
    const { dravoVoucherId, addressBookId } = this.webPages.currentClub;
    const name = `${dravoVoucherId}/${srcUrl}`;
    if (!this.deviceLock) {
      const end = await this.pageLocks.keepLocked(name);
      this.deviceLock = { name, end };
    }
    return { name, srcUrl, dravoVoucherId, addressBookId };
  }

  private showPage({ page, layout }: { page: SitePage; layout: PageLayout }, canEdit: boolean): void {
    this.content.show(page, layout, canEdit);
    if (canEdit) {
      this.otherEditor.set(undefined);
    }
    this.savedAt.set(Date.now());
    if (this.isStoredOnDevice) {
      this.saver.schedule();
    }
  }

  /** Checks whether the other person has finished. If so, opens the latest version of the page for editing. */
  private async openIfUnlocked(): Promise<void> {
    const page = this.content.page();
    if (!page || this.isClosed) return;

    const isOpened = await this.tryToOpenAgain(page);
    if (!isOpened && !this.isClosed) {
      this.retryTimer = setTimeout(() => void this.openIfUnlocked(), LOCK_CHECK_INTERVAL_MS);
    }
  }

  /** Opens the page again if nobody else is editing it any more. Returns true if it was opened. */
  private async tryToOpenAgain(page: SitePage): Promise<boolean> {
    // Don't take over the page while this window is hidden.
    if (document.hidden) return false;
    try {
      const isUnlocked = await this.webPages.canBeEdited(page.data.srcUrl ?? '');
      if (!isUnlocked || this.isClosed) return false;

      const latestPage = await this.reloadPage(page);
      const isOpened = await this.open(latestPage);
      if (isOpened && !this.otherEditor() && !this.isClosed) {
        void this.toasts.presentToast('website.editor.yourTurn');
      }
      return isOpened;
    } catch (error) {
      console.warn('It is unknown whether the page is still being edited', error);
      return false;
    }
  }

  /**
   * Saves the page and unlocks it. Returns false if somebody else has taken over the page. Throws if saving fails: the
   * changes are kept then.
   */
  async finish(): Promise<SitePage | false> {
    this.isFinishing = true;
    try {
      const savedPage = await this.save({ unlocksPage: true });
      this.isClosed = true;
      this.saver.cancel();
      return savedPage;
    } finally {
      this.isFinishing = false;
      // If saving has failed, try again later.
      if (this.saver.isPending()) {
        this.saver.schedule();
      }
    }
  }

  /** Saves pending changes immediately. Returns false if this fails. */
  async savePendingChanges(): Promise<boolean> {
    await this.saver.saveNow();
    return !this.saver.isPending() && !this.saveFailure();
  }

  get hasUnsavedChanges(): boolean {
    return this.saver.isPending();
  }

  /** Closes the page. Changes that couldn't be saved are stored on the device until the page is opened again. */
  async closeWithoutSaving(): Promise<void> {
    if (this.hasUnsavedChanges) {
      await this.storeChangesOnDevice();
    }
    this.isClosed = true;
    this.saver.cancel();
  }

  /**
   * Saves the page, and also unlocks it if `unlocksPage` is true. Returns false if somebody else has taken over the
   * page.
   */
  save({ unlocksPage = false } = {}): Promise<SitePage | false> {
    // Also store the changes on the device, because the phone may close the app during a slow request.
    if (this.hasUnsavedChanges && !this.isClosed) {
      void this.storeChangesOnDevice();
    }
    return this.saveQueue.run(() => this.sendPage(unlocksPage));
  }

  private async sendPage(unlocksPage: boolean): Promise<SitePage | false> {
    const page = this.content.page();
    const layout = this.content.layout();
    if (!page || !layout || this.isClosed) return false;

    const layoutToSave = this.content.toSavedLayout(layout);
    // If the title is empty, keep the previous title, because lists of pages need one.
    const title = page.title.trim() ? page.title : this.savedPage?.title || page.pageName;
    const pageToSave = { ...page, title, data: addTextToData(page, layoutToSave) };
    // If nothing was changed, only unlock the page. Saving it would mark it as edited.
    if (unlocksPage && !this.isChanged && this.savedPage) {
      const isUnlocked = await this.webPages.unlockPage(pageToSave);
      this.forgetLock();
      return isUnlocked ? this.savedPage : false;
    }

    const hasChanges = this.hasUnsavedChanges;
    const saving = this.webPages.savePageNLayout(pageToSave, unlocksPage, {
      before: this.savedPage,
      isQuiet: !hasChanges,
    });
    const storedPage = await saving.catch(async (error: unknown) => {
      await this.storeOnDevice({ page, layout: layoutToSave });
      throw error;
    });
    if (!storedPage) {
      // Somebody else has taken over the page. The person's changes are stored on the device, and restored when they
      // open the page again.
      if (hasChanges) {
        await this.storeOnDevice({ page, layout: layoutToSave });
      }
      return false;
    }

    if (unlocksPage) {
      this.forgetLock();
    }
    this.savedText = serializeText(layoutToSave);
    this.savedPage = storedPage;
    const hasNewChanges = this.content.page() !== page || this.content.layout() !== layout;
    this.updateCopyOnDevice(hasNewChanges);
    // The person may have made more changes during the request. Merge them with the server's version, which contains
    // other people's changes.
    const sentPage = { ...page, title };
    this.content.page.update((currentPage) => currentPage && mergeChanges(sentPage, currentPage, storedPage));
    return storedPage;
  }

  /**
   * Updates the changes that are stored on the device after the page was saved. Only changes that were made during the
   * request are still needed.
   */
  private updateCopyOnDevice(hasNewChanges: boolean): void {
    if (!hasNewChanges) {
      this.removeFromDevice();
    } else if (this.isStoredOnDevice) {
      void this.storeChangesOnDevice();
    }
  }

  private forgetLock(): void {
    void this.pageLocks.forgetLock(this.deviceLock?.name ?? '');
  }

  /** Unlocks the page for others, even if its last changes weren't saved. */
  private async unlock(): Promise<void> {
    await this.deviceLock?.end();
    await this.pageLocks.unlockUnusedPages();
  }

  private async storeChangesOnDevice(): Promise<void> {
    const page = this.content.page();
    const layout = this.content.layout();
    if (page && layout) {
      await this.storeOnDevice({ page, layout: this.content.toSavedLayout(layout) });
    }
  }

  private async storeOnDevice(editedPage: { page: SitePage; layout: PageLayout }): Promise<void> {
    this.isStoredOnDevice = true;
    try {
      await this.unsavedPages.storeChanges(editedPage, this.savedText, this.savedPage);
    } catch (error) {
      console.warn('The changes could not be stored on the device', error);
    }
  }

  private removeFromDevice(): void {
    const page = this.content.page();
    if (this.isStoredOnDevice && page) {
      void this.unsavedPages.removeChanges(page);
    }
    this.isStoredOnDevice = false;
  }

  private async reloadPage(page: SitePage): Promise<SitePage> {
    this.sitePages.clearPageCache();
    const latestPage = await this.sitePages.loadPage(page.url, this.webPages.currentClub);
    if (latestPage === 'error') throw new Error('The page could not be read');
    // The page was found by its address, which may belong to a different page now.
    return latestPage?.uuid === page.uuid ? latestPage : page;
  }

  /** Returns true if the page was saved, or if there is nothing to save any more. */
  private async saveAutomatically(): Promise<boolean> {
    clearTimeout(this.retryTimer);
    if (this.isClosed) return true;
    // `finish()` is already saving the same changes.
    if (this.isFinishing) return false;
    try {
      const savedPage = await this.save();
      this.saveFailure.set(undefined);
      this.savedAt.set(Date.now());
      if (savedPage) {
        this.hasSavedChanges = true;
      } else {
        this.isClosed = true;
        this.isTakenOver.set(true);
      }
      return true;
    } catch (error) {
      console.warn('The page was not saved', error);
      this.showSaveFailure();
      this.retryTimer = setTimeout(() => void this.saver.saveNow(), SAVE_RETRY_DELAY_MS);
      return false;
    }
  }

  private showSaveFailure(): void {
    const { isConnected } = this.network;
    const isFirstFailure = !this.saveFailure();
    if (isConnected && isFirstFailure) {
      void this.toasts.presentToast('website.notSaved');
    }
    this.saveFailure.set(isConnected ? 'refused' : 'offline');
  }
}

/** Adds the text of a page to its data, because `savePageNLayout` expects it there. */
const addTextToData = ({ data }: SitePage, templateData: PageLayout) => ({ ...data, templateData });
