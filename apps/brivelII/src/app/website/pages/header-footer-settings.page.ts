/*
 * Keeps two versions of each part: the saved one that editing started from, and a working copy
 * that the form changes. Edits pass through changeSelectedPart, which first freezes the saved
 * version and then replaces the working copy; an effect sends the result to the preview as a
 * draft. Saving passes both versions to the menu service, one part at a time. Saving, discarding
 * and leaving the page each have to bring the change flags, working copies and draft back in line.
 */
import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, computed, effect, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubService } from '@app/session/data/club.service';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { mergeChanges } from '@common/merge-changes';
import type { MenuItem, SiteFooter, SiteHeader } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { EntryToolsComponent } from '../components/entry-tools.component';
import { SiteHeadComponent } from '../components/site-head.component';
import { SitePreviewComponent } from '../components/site-preview.component';
import { SiteSwitchComponent } from '../components/site-switch.component';
import { isValidTarget, type LinkTarget } from '../data/link-target';
import { renumberItems } from '../data/menu-tree';
import { SiteDraftService } from '../data/site-draft.service';
import { WebMenuService } from '../data/web-menu.service';
import { withItemMoved } from '../data/with-item-moved';
import { SiteLanguageService } from '../render/site-language.service';
import { editMenuItem } from '../website.screens';

/**
 * The names are also the keys of changedParts and originalParts.
 */
type Tab = 'header' | 'footer';
/**
 * These names are property names too: menuLinks belongs to the header, the two columns to the
 * footer. changeLinks uses them directly as keys.
 */
type LinkListName = 'menuLinks' | 'colOneLinks' | 'colTwoLinks';

/** Edits the header and footer of the website. */
@Component({
  selector: 'app-header-footer-settings',
  imports: [
    ionic,
    LoadingStateComponent,
    AdvanceSelectOptionComponent,
    CdkDrag,
    CdkDropList,
    DragGripComponent,
    EntryToolsComponent,
    SitePreviewComponent,
    SiteSwitchComponent,
    SiteHeadComponent,
    TranslatePipe,
  ],
  templateUrl: './header-footer-settings.page.html',
  styleUrls: ['./beside-site.css', './header-footer-settings.page.css'],
})
export class HeaderFooterSettingsPage {
  private readonly alerts = inject(AlertsService);
  protected readonly draft = inject(SiteDraftService);
  protected readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  /** Provides the default texts in the website's language. */
  protected readonly siteLanguage = inject(SiteLanguageService);
  /**
   * With requireSync, the club must be available at once. Angular throws an error if the
   * observable doesn't emit during subscription.
   */
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  /** The tab to open first, from the page's address. */
  readonly tab = input<Tab>();

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /**
   * Anything other than "footer" in the address, including nothing, opens the header.
   */
  protected readonly selectedTab = linkedSignal<Tab>(() => (this.tab() === 'footer' ? 'footer' : 'header'));
  /**
   * Undefined until the menu has been loaded, so the parts derived from it can be undefined as
   * well.
   */
  private readonly siteMenu = toSignal(this.menu.getViewMenu());
  /**
   * One flag for each part, so that saving can skip an unchanged part and each part can be frozen
   * on its own.
   */
  protected readonly changedParts = signal<Record<Tab, boolean>>({ header: false, footer: false });
  protected readonly hasChanges = computed(() => this.changedParts().header || this.changedParts().footer);

  /** The saved header and footer. Each of them stays the same while the person is changing it. */
  private readonly originalParts = {
    header: linkedSignal<SiteHeader | undefined, SiteHeader | undefined>({
      source: () => this.siteMenu()?.header,
      // The flag is read inside the computation, so it is tracked like the source. While it is
      // true, a newly arriving menu doesn't replace the saved version. Once it becomes false, the
      // latest header is taken over.
      computation: (header, previous) => (this.changedParts().header ? previous?.value : header),
    }),
    footer: linkedSignal<SiteFooter | undefined, SiteFooter | undefined>({
      source: () => this.siteMenu()?.footer,
      computation: (footer, previous) => (this.changedParts().footer ? previous?.value : footer),
    }),
  };
  /**
   * Follows the saved header until the person edits it. Because the saved version is frozen during
   * editing, a menu update from elsewhere doesn't overwrite the edits.
   */
  protected readonly webHeader = linkedSignal(() => this.originalParts.header());
  protected readonly webFooter = linkedSignal(() => this.originalParts.footer());

  /**
   * Contains only the lists of the selected tab. An empty result means that the part isn't loaded
   * yet.
   */
  protected readonly linkLists = computed((): { name: LinkListName; links: MenuItem[] }[] => {
    const header = this.webHeader();
    const footer = this.webFooter();
    if (this.selectedTab() === 'header') {
      return header ? [{ name: 'menuLinks', links: header.menuLinks }] : [];
    }
    if (!footer) return [];
    return [
      { name: 'colOneLinks', links: footer.colOneLinks },
      { name: 'colTwoLinks', links: footer.colTwoLinks },
    ];
  });
  /** The header or the footer, depending on the selected tab. */
  protected readonly selectedPart = computed(() =>
    this.selectedTab() === 'header' ? this.webHeader() : this.webFooter(),
  );
  /**
   * Undefined while the selected part isn't loaded.
   */
  protected readonly joinTarget = computed((): LinkTarget | undefined => this.selectedPart()?.joinLink);
  protected readonly socialSwitches = ['showFacebook', 'showTwitter', 'showInstagram'] as const;
  /**
   * Whether the links of the join buttons are valid. Hidden buttons and buttons in an unchanged header or footer aren't
   * checked.
   */
  protected readonly areChangesValid = computed(() => {
    const changedParts = this.changedParts();
    const changedHeader = changedParts.header ? this.webHeader() : undefined;
    const changedFooter = changedParts.footer ? this.webFooter() : undefined;
    return [changedHeader, changedFooter].every((part) => {
      // A join button without a page also passes, so only a chosen page has its target checked.
      // Undefined parts end here as well.
      if (!part?.showJoinNow || !part.joinLink.page) return true;
      return isValidTarget(part.joinLink);
    });
  });

  /**
   * CSS selectors for the area of the website that belongs to the selected tab.
   */
  protected readonly highlightedSelector = computed(() =>
    this.selectedTab() === 'footer' ? '.footer' : 'header.menu',
  );

  constructor() {
    guardUnsavedChanges(this.hasChanges);
    // Show unsaved changes in the preview.
    effect(() => {
      // The draft covers the whole menu, so both parts must be loaded, even if only one of them
      // was changed. Without changes no draft is set.
      const header = this.webHeader();
      const footer = this.webFooter();
      if (header && footer && this.hasChanges()) {
        this.draft.setDraft({ menu: { header, footer } });
      }
    });
  }

  /**
   * Ionic can keep a page alive after the person has left it, so waiting for its destruction would
   * leave the draft in place.
   */
  ionViewWillLeave(): void {
    this.draft.clear();
  }

  async canDeactivate(): Promise<boolean> {
    if (!this.hasChanges()) return true;

    const canDiscard = await this.alerts.confirmDiscard();
    if (canDiscard) {
      this.discardChanges();
    }
    return canDiscard;
  }

  /**
   * Discards all changes. Otherwise, the browser would warn about them before a reload, because this page can stay open
   * in the background.
   */
  private discardChanges(): void {
    // The flags come first, because they unfreeze originalParts. The next two lines then read the
    // latest saved versions. These have to be set explicitly: if the saved version hasn't changed,
    // the working copies wouldn't reset on their own.
    this.changedParts.set({ header: false, footer: false });
    this.webHeader.set(this.originalParts.header());
    this.webFooter.set(this.originalParts.footer());
  }

  protected changeTabs(tab: unknown): void {
    // The value comes untyped from the template, so anything unexpected selects the header.
    this.selectedTab.set(tab === 'footer' ? 'footer' : 'header');
  }

  /**
   * Applies to the part of the selected tab only, so callers must pass fields that belong to that
   * part. The new object also lets the save methods recognise edits by identity.
   */
  protected changeSelectedPart(changes: Partial<SiteHeader> & Partial<SiteFooter>): void {
    const tab = this.selectedTab();
    // Mark the part as changed first, so that `originalParts` keeps the version that the person started from.
    this.changedParts.update((changedParts) => ({ ...changedParts, [tab]: true }));
    if (tab === 'header') {
      this.webHeader.update((header) => (header ? { ...header, ...changes } : undefined));
    } else {
      this.webFooter.update((footer) => (footer ? { ...footer, ...changes } : undefined));
    }
  }

  protected toggleSocialLink(name: (typeof this.socialSwitches)[number], isOn: boolean): void {
    const { socialLinks } = this.webFooter() ?? {};
    // An unchanged switch is ignored, so that merely reporting its value doesn't mark the footer
    // as changed. The links are read from the footer but written to the selected part, so the
    // footer tab has to be selected.
    if (socialLinks && socialLinks[name] !== isOn) {
      this.changeSelectedPart({ socialLinks: { ...socialLinks, [name]: isOn } });
    }
  }

  protected toggleButton(name: 'showLogIn' | 'showJoinNow', isOn: boolean): void {
    // The same guard as for the social links: a switch that repeats its current value causes no
    // change.
    if (this.selectedPart()?.[name] !== isOn) {
      this.changeSelectedPart({ [name]: isOn });
    }
  }

  protected changeJoinLink(changes: Partial<MenuItem>): void {
    const { joinLink } = this.selectedPart() ?? {};
    if (joinLink) {
      // Merges the changes into the existing link, so that its text survives a new target and the
      // other way round. Before the part is loaded, nothing happens.
      this.changeSelectedPart({ joinLink: { ...joinLink, ...changes } });
    }
  }

  /**
   * Leaves out isSubmenu, because a join button has no sub-entries.
   */
  protected setJoinTarget({ page, pageData, externalDestination }: LinkTarget): void {
    this.changeJoinLink({ page, pageData, externalDestination });
  }

  protected reorderItems(
    { previousIndex, currentIndex }: CdkDragDrop<unknown>,
    listName: LinkListName,
  ): void {
    // Dropping a link where it was would otherwise mark the part as changed.
    if (previousIndex === currentIndex) return;
    this.changeLinks(listName, (links) => withItemMoved(links, previousIndex, currentIndex));
  }

  /** Adds a link to the header or footer. If a link is given, it is edited instead. */
  protected async addHeaderLink(listName: LinkListName, originalLink?: MenuItem): Promise<void> {
    const action = originalLink ? 'edit' : 'new';
    const part = this.selectedTab() === 'header' ? 'Header' : 'Footer';
    // The action and the part form the key of the title: adding a link to the footer gives
    // "website.headerFooter.newFooter". canBeSubMenu is false, because these lists offer no
    // submenus.
    const inputs = {
      menuItem: originalLink,
      currentLength: this.linksOf(listName).length,
      parentPath: '',
      canBeSubMenu: false,
      heading: `website.headerFooter.${action}${part}`,
    };
    const modalStyle = { id: 'add-header-link', backdropDismiss: false };
    const editedLink = await this.modals.open(editMenuItem, inputs, modalStyle);
    // Closing the form without a result leaves the list and the change flags alone.
    if (!editedLink) return;

    if (editedLink === 'delete') {
      // Links are matched by uuid, because the entry's position or object may differ from the one
      // that was opened.
      this.changeLinks(listName, (links) => links.filter(({ uuid }) => uuid !== originalLink?.uuid));
    } else {
      this.changeLinks(listName, (links) => addOrUpdateLink(links, editedLink, originalLink));
    }
  }

  protected async deleteHeaderLink(listName: LinkListName, deletedLink: MenuItem): Promise<void> {
    // The link disappears from the working copy only. It stays on the website until the changes
    // are saved.
    const isSure = await this.alerts.confirm('website.headerFooter.delete', 'website.sure', 'Delete');
    if (isSure) {
      this.changeLinks(listName, (links) => links.filter(({ uuid }) => uuid !== deletedLink.uuid));
    }
  }

  /** Saves the parts that were changed. If this fails, they stay marked as changed. */
  protected readonly saveChanges = new Task(async () => {
    // These values are read before the first request, so both parts are saved as they were when
    // saving began. The save methods then compare them with the current ones.
    const header = this.webHeader();
    const footer = this.webFooter();
    const changedParts = this.changedParts();
    if (changedParts.header && header) {
      await this.saveHeader(header);
    }
    if (changedParts.footer && footer) {
      await this.saveFooter(footer);
    }
    // Reads the flags again after the requests. If a part failed to save or was edited meanwhile,
    // the draft has to stay for the preview.
    if (!this.hasChanges()) {
      this.draft.clear();
    }
  });

  private async saveHeader(header: SiteHeader): Promise<void> {
    // The version from the start of editing goes along as the second argument, which is why
    // originalParts must stay frozen until the save has succeeded.
    const isSaved = await this.menu.saveHeader(header, this.originalParts.header());
    // Each edit creates a new object, so a different one means that the person went on editing
    // during the request. The header then stays marked as changed, and the newer edits wait for
    // the next save.
    const hasNewerChanges = this.webHeader() !== header;
    if (isSaved && !hasNewerChanges) {
      this.markAsSaved('header');
    }
  }

  private async saveFooter(footer: SiteFooter): Promise<void> {
    const isSaved = await this.menu.saveFooter(footer, this.originalParts.footer());
    // The same identity check as for the header keeps footer edits made during the request.
    const hasNewerChanges = this.webFooter() !== footer;
    if (isSaved && !hasNewerChanges) {
      this.markAsSaved('footer');
    }
  }

  /**
   * Ends the freeze for one part and leaves the other's flag as it is, so that unsaved edits there
   * are kept.
   */
  private markAsSaved(savedPart: Tab): void {
    this.changedParts.update((changedParts) => ({ ...changedParts, [savedPart]: false }));
    const savedMenu = this.siteMenu();
    if (!savedMenu) return;

    if (savedPart === 'header') {
      // The saved menu becomes the new starting point. webHeader is derived from it and follows
      // when the object differs.
      this.originalParts.header.set(savedMenu.header);
    } else {
      this.originalParts.footer.set(savedMenu.footer);
    }
  }

  private changeLinks(listName: LinkListName, change: (links: MenuItem[]) => MenuItem[]): void {
    const changedLinks = change(this.linksOf(listName));
    // Adding, moving and deleting links all pass through here, so the entries are renumbered after
    // each of these changes.
    this.changeSelectedPart({ [listName]: renumberItems(changedLinks) });
  }

  private linksOf(listName: LinkListName): MenuItem[] {
    // Searches the lists of the selected tab, so a list of the other tab comes back empty.
    return this.linkLists().find(({ name }) => name === listName)?.links ?? [];
  }
}

/**
 * Adds a link to a list. If the link is already in the list, it is updated, and other people's changes to it are kept.
 */
function addOrUpdateLink(links: MenuItem[], editedLink: MenuItem, originalLink?: MenuItem): MenuItem[] {
  const isEditedLink = ({ uuid }: MenuItem) => uuid === editedLink.uuid;
  const isInList = links.some(isEditedLink);
  // Covers new links, and also an edited link that is no longer in the list: it is appended at the
  // end.
  if (!isInList) return [...links, editedLink];
  // Merges three versions: the link as it was opened, the person's edit and the link now in the
  // list. The entry keeps its position, so editing B in [A, B, C] gives [A, merged B, C].
  return links.map((link) => (isEditedLink(link) ? mergeChanges(originalLink, editedLink, link) : link));
}
