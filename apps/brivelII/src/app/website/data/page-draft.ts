import { computed, DestroyRef, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AppStateService } from '@app/platform/data/app-state.service';
import { NetworkService } from '@app/platform/data/network.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { toAnchorText } from '@app/shared/data/texts';
import { mergeChanges } from '@common/merge-changes';
import type { ContentBlock, PageLayout, SitePage, SitePageData, SubPage } from '@common/wire/website';
import { filter } from 'rxjs';
import { isTyped, newBlock } from './blocks';
import { DelayedSave } from './delayed-save';
import { HeldPagesService } from './held-pages.service';
import { moved } from './moved';
import { RoPublishService } from './ro-publish.service';
import { Turns } from './turns';
import { textOf, UnsavedPagesService } from './unsaved-pages.service';
import { fixedTag, layoutName } from './web-pages';
import { type PageHolder, WebPagesService } from './web-pages.service';

const RETRIES = 15_000;
/** How often to check whether a page that somebody else is editing is free, in milliseconds. */
const ASKS = 10_000;

/**
 * A page that is being edited. It is saved automatically, and locked for other people in the meantime. Each editor
 * provides its own instance.
 */
@Injectable()
export class PageDraft {
  private readonly account = inject(UserAccountService);
  private readonly held = inject(HeldPagesService);
  private readonly network = inject(NetworkService);
  private readonly readers = inject(RoPublishService);
  private readonly webPages = inject(WebPagesService);
  private readonly toasts = inject(ToastService);
  private readonly unsaved = inject(UnsavedPagesService);

  readonly page = signal<SitePage | undefined>(undefined);
  readonly layout = signal<PageLayout | undefined>(undefined);
  /** The person who is editing the page. It is read-only for everybody else. */
  readonly holder = signal<PageHolder | undefined>(undefined);
  /** The id of the block that is being edited. */
  readonly writing = signal('');
  private readonly selectedId = signal('');

  readonly isNews = computed(() => this.layout()?.layout === 'News');
  readonly subPages = computed(() => this.layout()?.subPages ?? []);
  readonly selected = computed(
    () => this.subPages().find(({ id }) => id === this.selectedId()) ?? this.subPages()[0],
  );
  readonly blocks = computed(() => this.selected()?.blocks ?? []);
  /** The ids of the headings, for links within the page. */
  readonly headings = computed(() =>
    this.subPages().flatMap(({ blocks }) =>
      blocks.flatMap((block) => (block.type === 'HEADER' ? toAnchorText(block.blockData) : [])),
    ),
  );
  /** The tags for the page's pictures, so that they can be found again in the library. */
  readonly imageTags = computed(() => {
    const name = this.page()?.pageName ?? '';
    return name.length >= 5 && !name.includes(' ') ? [name] : [];
  });

  private readonly savedAt = signal(0);
  private readonly failure = signal<'offline' | 'refused' | undefined>(undefined);
  /** "saving", the reason why saving failed, or the time of the last save. */
  readonly state = computed(() => {
    if (this.failure()) return this.failure();
    return this.saver.pending() ? 'saving' : this.savedAt();
  });
  /** True if somebody else has taken over the page. The person has seen a message then. */
  readonly isLost = signal(false);
  /** True if nothing may be saved any more. */
  private isOver = false;

  private readonly saver = new DelayedSave(() => this.saveNow());
  /** Saves run one after another, because the one that unlocks the page has to be the last. */
  private readonly turns = new Turns();
  private readonly beginning = newBlock('TEXT');
  private hadChange = false;
  private isFinishing = false;
  private retry?: ReturnType<typeof setTimeout>;
  /** The saved text of the page. */
  private known = '';
  /** The latest known version of the page on the server. */
  private before?: SitePage;
  private isKept = false;
  /** The name of the page's lock on this device, and the function that ends it. */
  private place?: { name: string; end: () => Promise<void> };

  constructor() {
    // The phone may close the app while the person uses another one.
    inject(AppStateService)
      .paused.pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => void this.saver.now());
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.retry);
      // The editor was closed in another way, for example by a tap on a notification. Save the changes and unlock the
      // page.
      if (this.isOver || this.holder() || !this.page()) {
        this.isOver = true;
        void this.turns.run(() => this.letGo());
        return;
      }
      this.isFinishing = true;
      void this.store(true)
        .catch((error: unknown) => console.warn('The page was not saved', error))
        .finally(() => {
          this.saver.stop();
          void this.letGo();
        });
    });
  }

  /** Whether the page was changed since it was opened. */
  get isChanged(): boolean {
    return this.hadChange || this.saver.pending();
  }

  /**
   * Opens a page. Returns false if it can't be opened; the person has seen an error then. Throws if it can't be loaded.
   */
  async open(asked: SitePage): Promise<boolean> {
    const given = await this.latest(asked);
    const isArticle = ['News article', 'News'].includes(given.template);
    let page: SitePage = given.template === 'News' ? { ...given, template: 'News article' } : given;
    this.before = given;
    const { srcUrl, createdTimestamp } = given.data;
    if (!srcUrl || (isArticle && !createdTimestamp)) {
      const data = {
        // A new article is tagged as news, and stays a draft until it is made live.
        ...(isArticle && !srcUrl && { tags: [fixedTag('News'), fixedTag('Article')], isDraft: true }),
        ...given.data,
        srcUrl: srcUrl ?? layoutName(given.url),
        createdTimestamp: createdTimestamp ?? Date.now(),
      };
      const stored = await this.webPages.savePage({ ...page, data }, given);
      if (!stored) return false;
      this.before = page = stored;
    }
    const place = await this.begin(page);
    let layout = await this.webPages.loadNLockTemplate(place.srcUrl, page, { isNew: !srcUrl });
    if (!layout) return false;

    this.known = textOf(layout);
    const isMine = layout.lockUserId === this.account.getCurrentUser().userAccountId;
    if (isMine) {
      await this.held.note({ ...place, lockTimeStamp: layout.lockTimeStamp ?? 0 });
    }
    if (this.isOver) {
      // The person left before the page was loaded, so unlock it for others.
      await this.letGo();
      return true;
    }

    if (!isMine) {
      this.holder.set(await this.webPages.holderOf(layout));
      this.retry = setTimeout(() => void this.askAgain(), ASKS);
    } else {
      const kept = await this.unsaved.restore({ page, layout });
      this.isKept = !!kept;
      ({ page, layout } = kept ?? { page, layout });
    }
    const [first = newSubPage(), ...others] = layout.subPages;
    // Start with an empty block. It isn't saved while it stays empty.
    const begun = first.blocks.length || !isMine ? first : { ...first, blocks: [this.beginning] };
    const subPages = [begun, ...others];
    // If the person was reading the page while waiting for it, keep the part that they have open.
    if (!this.selectedId()) {
      this.selectedId.set(begun.id);
    }
    this.layout.set({ ...layout, subPages });
    this.page.set(page);
    if (isMine) {
      this.holder.set(undefined);
    }
    this.savedAt.set(Date.now());
    if (this.isKept) {
      this.saver.later();
    }
    // In articles, the title comes first, so the cursor isn't placed in the text.
    if (begun !== first && layout.layout === 'Information') {
      this.writing.set(this.beginning.id);
    }
    return true;
  }

  change(changes: Partial<SitePage>): void {
    this.page.update((page) => page && { ...page, ...changes });
    this.changed();
  }

  changeData(changes: Partial<SitePageData>): void {
    const page = this.page();
    if (page) {
      this.change({ data: { ...page.data, ...changes } });
    }
  }

  changeLayout(changes: Partial<PageLayout>): void {
    this.layout.update((layout) => layout && { ...layout, ...changes });
    this.changed();
  }

  select(id: string): void {
    this.writing.set('');
    this.selectedId.set(id);
  }

  addSubPage(menuText: string): SubPage {
    const subPage = { ...newSubPage(), menuText };
    this.changeLayout({ subPages: [...this.subPages(), subPage] });
    this.select(subPage.id);
    return subPage;
  }

  renameSubPage(id: string, menuText: string): void {
    this.changeLayout({
      subPages: this.subPages().map((one) => (one.id === id ? { ...one, menuText } : one)),
    });
  }

  removeSubPage(id: string): void {
    const left = this.subPages().filter((one) => one.id !== id);
    this.changeLayout({ subPages: left.length ? left : [newSubPage()] });
  }

  moveSubPage(from: number, to: number): void {
    this.changeLayout({ subPages: moved(this.subPages(), from, to) });
  }

  /** Inserts a block at a position, or at the end. */
  addBlock(block: ContentBlock, at = this.blocks().length): void {
    this.changeBlocks((blocks) => [...blocks.slice(0, at), block, ...blocks.slice(at)]);
  }

  changeBlock(block: ContentBlock): void {
    this.changeBlocks((blocks) => blocks.map((other) => (other.id === block.id ? block : other)));
  }

  removeBlock({ id }: ContentBlock): void {
    this.changeBlocks((blocks) => blocks.filter((other) => other.id !== id));
  }

  moveBlock(from: number, to: number): void {
    if (from !== to && to >= 0 && to < this.blocks().length) {
      this.changeBlocks((blocks) => moved(blocks, from, to));
    }
  }

  /**
   * Saves the page and unlocks it. Returns false if somebody else has taken it over. Throws if saving fails, and keeps
   * the changes then.
   */
  async finish(): Promise<SitePage | false> {
    this.isFinishing = true;
    try {
      const saved = await this.store(true);
      this.isOver = true;
      this.saver.stop();
      return saved;
    } finally {
      this.isFinishing = false;
      if (this.saver.pending()) {
        this.saver.later();
      }
    }
  }

  /** Saves pending changes immediately. Returns false if this fails. */
  async keep(): Promise<boolean> {
    await this.saver.now();
    return !this.saver.pending() && !this.failure();
  }

  get isUnsaved(): boolean {
    return this.saver.pending();
  }

  /** Closes the page. Changes that couldn't be saved are stored on the device until it is opened again. */
  async leaveHere(): Promise<void> {
    if (this.isUnsaved) {
      await this.keepWords();
    }
    this.isOver = true;
    this.saver.stop();
  }

  /** Saves the page. Returns false if somebody else has taken it over. */
  store(clearLock = false): Promise<SitePage | false> {
    // Also store the changes on the device, because the phone may close the app during a slow request.
    if (this.isUnsaved && !this.isOver) {
      void this.keepWords();
    }
    return this.turns.run(async () => {
      const [page, layout] = [this.page(), this.layout()];
      if (!page || !layout || this.isOver) return false;

      const templateData = { ...layout, subPages: layout.subPages.map((one) => this.marked(one)) };
      // If the title is empty, keep the previous one, because lists need a title.
      const title = page.title.trim() ? page.title : this.before?.title || page.pageName;
      const sent = { ...page, title, data: withText(page, templateData) };
      const hasWritten = this.saver.pending();
      // If nothing was changed, only unlock the page. Saving it would mark it as edited.
      if (clearLock && !this.isChanged && this.before) {
        const isFree = await this.webPages.letGo(sent);
        void this.held.forget(this.place?.name ?? '');
        return isFree && this.before;
      }

      const saving = this.webPages.savePageNLayout(sent, clearLock, this.before, !hasWritten);
      const saved = await saving.catch(async (error: unknown) => {
        await this.keepHere({ page, layout: templateData });
        throw error;
      });
      if (!saved) {
        // Somebody else has taken over the page. The person's changes are stored on the device, and restored when they
        // open the page again.
        if (hasWritten) {
          await this.keepHere({ page, layout: templateData });
        }
        return false;
      }

      if (clearLock) {
        void this.held.forget(this.place?.name ?? '');
      }
      this.known = textOf(templateData);
      this.before = saved;
      // Changes that were made during the request still have to be saved.
      if (this.page() === page && this.layout() === layout) {
        this.forget();
      } else if (this.isKept) {
        void this.keepWords();
      }
      // Merge the server's version, so that changes by this person and by others are both kept.
      this.page.update((now) => now && mergeChanges({ ...page, title }, now, saved));
      return saved;
    });
  }

  /** Marks the page as being edited, so that no other window on this device unlocks it. */
  private async begin({ data: { srcUrl = '' } }: SitePage) {
    const { dravoVoucherId, addressBookId } = this.webPages.currentClub;
    const name = `${dravoVoucherId}/${srcUrl}`;
    this.place ??= { name, end: await this.held.begin(name) };
    return { name, srcUrl, dravoVoucherId, addressBookId };
  }

  /** Unlocks the page for others, even if its last changes weren't saved. */
  private async letGo(): Promise<void> {
    await this.place?.end();
    await this.held.letGo();
  }

  private async keepWords(): Promise<void> {
    const [page, layout] = [this.page(), this.layout()];
    if (!page || !layout) return;
    const subPages = layout.subPages.map((one) => this.marked(one));
    await this.keepHere({ page, layout: { ...layout, subPages } });
  }

  private async keepHere(written: { page: SitePage; layout: PageLayout }): Promise<void> {
    this.isKept = true;
    await this.unsaved
      .keep(written, this.known, this.before)
      .catch((error: unknown) => console.warn('The device has no room for what was written', error));
  }

  private forget(): void {
    const page = this.page();
    if (this.isKept && page) {
      void this.unsaved.forget(page);
    }
    this.isKept = false;
  }

  /** Checks whether the page is free, and then opens its latest version for editing. */
  private async askAgain(): Promise<void> {
    const page = this.page();
    if (!page || this.isOver) return;
    try {
      // Don't take over the page while this window is hidden.
      if (!document.hidden && (await this.webPages.isLetGo(page.data.srcUrl ?? '')) && !this.isOver) {
        if (await this.open(await this.fresh(page))) {
          if (!this.holder() && !this.isOver) {
            void this.toasts.presentToast('website.editor.yourTurn');
          }
          return;
        }
      }
    } catch (error) {
      console.warn('Nobody can say whether the page is free', error);
    }
    if (!this.isOver) {
      this.retry = setTimeout(() => void this.askAgain(), ASKS);
    }
  }

  /** Loads the page again if it had no text, because somebody else may have started to write it. */
  private async latest(page: SitePage): Promise<SitePage> {
    return page.data.srcUrl || page.sitesPageId < 1 ? page : this.fresh(page);
  }

  private async fresh(page: SitePage): Promise<SitePage> {
    this.readers.forgetPages();
    const found = await this.readers.loadPage(page.url, this.webPages.currentClub);
    if (found === 'error') throw new Error('The page could not be read');
    return found?.uuid === page.uuid ? found : page;
  }

  private changed(): void {
    if (!this.holder()) {
      this.saver.later();
    }
  }

  private changeBlocks(change: (blocks: ContentBlock[]) => ContentBlock[]): void {
    const id = this.selected()?.id;
    this.changeLayout({
      subPages: this.subPages().map((one) => (one.id === id ? { ...one, blocks: change(one.blocks) } : one)),
    });
  }

  private async saveNow(): Promise<boolean> {
    clearTimeout(this.retry);
    if (this.isOver) return true;
    // `finish()` is already saving the same changes.
    if (this.isFinishing) return false;
    try {
      const saved = await this.store();
      this.failure.set(undefined);
      this.savedAt.set(Date.now());
      if (saved) {
        this.hadChange = true;
      } else {
        this.isOver = true;
        this.isLost.set(true);
      }
      return true;
    } catch (error) {
      console.warn('The page was not saved', error);
      const isOnline = this.network.isConnected;
      if (isOnline && !this.failure()) {
        void this.toasts.presentToast('website.notSaved');
      }
      this.failure.set(isOnline ? 'refused' : 'offline');
      this.retry = setTimeout(() => void this.saver.now(), RETRIES);
      return false;
    }
  }

  private marked(subPage: SubPage): SubPage {
    const blocks = subPage.blocks
      .filter(({ id, blockData }) => id !== this.beginning.id || blockData)
      .map((block) => (isTyped(block.type) ? { ...block, isBlockEdit: block.id === this.writing() } : block));
    return { ...subPage, isSelected: subPage.id === this.selected()?.id, blocks };
  }
}

/** The server expects the text within the page's data. */
const withText = ({ data }: SitePage, templateData: PageLayout) => ({ ...data, templateData });

const newSubPage = (): SubPage => ({ id: crypto.randomUUID(), menuText: '', blocks: [] });
