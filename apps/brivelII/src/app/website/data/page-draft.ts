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
/** How often somebody who waits for a page asks for it. */
const ASKS = 10_000;

/**
 * A page of the website while somebody writes it. It saves by itself, and nobody else can write it meanwhile. An editor
 * provides one for itself.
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
  /** Somebody else writes the page: it can only be read. */
  readonly holder = signal<PageHolder | undefined>(undefined);
  /** The block that is being written. */
  readonly writing = signal('');
  private readonly selectedId = signal('');

  readonly isNews = computed(() => this.layout()?.layout === 'News');
  readonly subPages = computed(() => this.layout()?.subPages ?? []);
  readonly selected = computed(
    () => this.subPages().find(({ id }) => id === this.selectedId()) ?? this.subPages()[0],
  );
  readonly blocks = computed(() => this.selected()?.blocks ?? []);
  /** By which links within the page lead to them. */
  readonly headings = computed(() =>
    this.subPages().flatMap(({ blocks }) =>
      blocks.flatMap((block) => (block.type === 'HEADER' ? toAnchorText(block.blockData) : [])),
    ),
  );
  /** With which pictures for this page are found again. */
  readonly imageTags = computed(() => {
    const name = this.page()?.pageName ?? '';
    return name.length >= 5 && !name.includes(' ') ? [name] : [];
  });

  private readonly savedAt = signal(0);
  private readonly failure = signal<'offline' | 'refused' | undefined>(undefined);
  /** "saving", a word for why it isn't saved, or since when it is. */
  readonly state = computed(() => {
    if (this.failure()) return this.failure();
    return this.saver.pending() ? 'saving' : this.savedAt();
  });
  /** Somebody else has taken the page over, which the person was told. */
  readonly isLost = signal(false);
  /** Nothing more is saved. */
  private isOver = false;

  private readonly saver = new DelayedSave(() => this.saveNow());
  /** A save that lets go of the page has to be the last one. */
  private readonly turns = new Turns();
  private readonly beginning = newBlock('TEXT');
  private hadChange = false;
  private isFinishing = false;
  private retry?: ReturnType<typeof setTimeout>;
  /** The text as the site has it. */
  private known = '';
  /** The page's record as the site had it when this one last heard of it. */
  private before?: SitePage;
  private isKept = false;
  /** The text as others know it while this one is written, and how that ends. */
  private place?: { name: string; end: () => Promise<void> };

  constructor() {
    // Who turns to another app may not come back to this one.
    inject(AppStateService)
      .paused.pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => void this.saver.now());
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.retry);
      // A message that was tapped leads elsewhere: what was typed stays, and the page is free.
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

  /** Whether anything was changed since the page was opened. */
  get isChanged(): boolean {
    return this.hadChange || this.saver.pending();
  }

  /** False when the page can't be opened, which the person was told. Fails when it can't be read now. */
  async open(asked: SitePage): Promise<boolean> {
    const given = await this.latest(asked);
    const isArticle = ['News article', 'News'].includes(given.template);
    let page: SitePage = given.template === 'News' ? { ...given, template: 'News article' } : given;
    this.before = given;
    const { srcUrl, createdTimestamp } = given.data;
    if (!srcUrl || (isArticle && !createdTimestamp)) {
      const data = {
        // A new article is news, and nobody sees it before it is live.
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
      // Who turned back before it was there doesn't keep it from others.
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
    // Somewhere to begin, which isn't kept while it is empty.
    const begun = first.blocks.length || !isMine ? first : { ...first, blocks: [this.beginning] };
    const subPages = [begun, ...others];
    // Whoever reads the page while they wait for it stays where they are.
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
    // What an article is about stands above its text.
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

  /** Without a place it stands last. */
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

  /** Saves, and lets go of the page. False when somebody else has it. Fails when it wasn't saved: nothing is lost then. */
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

  /** Saves what is typed, also when it isn't long enough ago. False when that can't be done now. */
  async keep(): Promise<boolean> {
    await this.saver.now();
    return !this.saver.pending() && !this.failure();
  }

  get isUnsaved(): boolean {
    return this.saver.pending();
  }

  /** What couldn't be saved waits on the device until the page is opened again. */
  async leaveHere(): Promise<void> {
    if (this.isUnsaved) {
      await this.keepWords();
    }
    this.isOver = true;
    this.saver.stop();
  }

  /** False when somebody else holds the page now. */
  store(clearLock = false): Promise<SitePage | false> {
    // A poor line may take longer than a phone lets the app live.
    if (this.isUnsaved && !this.isOver) {
      void this.keepWords();
    }
    return this.turns.run(async () => {
      const [page, layout] = [this.page(), this.layout()];
      if (!page || !layout || this.isOver) return false;

      const templateData = { ...layout, subPages: layout.subPages.map((one) => this.marked(one)) };
      // A page without a title would be a blank in every list: it keeps the one it had until there is another.
      const title = page.title.trim() ? page.title : this.before?.title || page.pageName;
      const sent = { ...page, title, data: withText(page, templateData) };
      const hasWritten = this.saver.pending();
      // Who only looked at the page leaves nothing to publish.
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
        // Somebody else has the page; the person finds their words when they open it again.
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
      // What was typed meanwhile has its own turn.
      if (this.page() === page && this.layout() === layout) {
        this.forget();
      } else if (this.isKept) {
        void this.keepWords();
      }
      // What was typed meanwhile stays, as does what others changed of the page.
      this.page.update((now) => now && mergeChanges({ ...page, title }, now, saved));
      return saved;
    });
  }

  /** From here on no other window of this device lets go of the page. */
  private async begin({ data: { srcUrl = '' } }: SitePage) {
    const { dravoVoucherId, addressBookId } = this.webPages.currentClub;
    const name = `${dravoVoucherId}/${srcUrl}`;
    this.place ??= { name, end: await this.held.begin(name) };
    return { name, srcUrl, dravoVoucherId, addressBookId };
  }

  /** Others can write the page, also if this one wasn't saved. */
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

  /** Whoever waited for the page writes it once it is free, as it is by then. */
  private async askAgain(): Promise<void> {
    const page = this.page();
    if (!page || this.isOver) return;
    try {
      // Nobody takes it from others who doesn't look at it.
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

  /** A colleague may have begun to write a page that had no text when the list of pages was read. */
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
    // Done saves the same, and lets go of the page.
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

/** On its way the text travels in the record. */
const withText = ({ data }: SitePage, templateData: PageLayout) => ({ ...data, templateData });

const newSubPage = (): SubPage => ({ id: crypto.randomUUID(), menuText: '', blocks: [] });
