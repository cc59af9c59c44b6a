/*
 * Collects the possible targets of a link and closes with the one that is chosen. Pages and teams
 * are derived from two streams, and the other targets are fixed objects based on NO_TARGET. A page
 * can also be created from here, after which it is chosen at once.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { incrementalList } from '@app/shared/incremental-list';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { isLive } from '@common/members';
import { isPublicPage } from '@common/site-pages';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { isLinkable, type LinkTarget, NO_TARGET, publicTeamPages } from '../data/link-target';
import { registrationPageUrl } from '../data/site-links';
import { SiteWriter } from '../data/site-writer';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/** A longer list of pages gets a search field. */
const MAX_PAGES_WITHOUT_SEARCH = 5;

/** Lets the person choose the target of a link. */
@Component({
  selector: 'app-select-options',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  templateUrl: './link-options.page.html',
})
export class SelectOptionsComponent extends ModalScreen<LinkTarget> {
  private readonly modals = inject(ModalService);
  protected readonly webPages = inject(WebPagesService);

  readonly canBeSubMenu = input(false);
  /**
   * A translation key for the choice without a target. It is also compared in showsRegistration,
   * so a different key for the join button would bring the registration back as a separate choice.
   */
  readonly noTarget = input('');
  readonly hidesTeams = input(false);
  readonly hidesOutside = input(false);

  /**
   * Undefined until the pages have arrived. The computed lists below pass this on, so that loading
   * differs from having no pages.
   */
  private readonly allPages = toSignal(this.webPages.getViewAllPages());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly showsTeamPages = signal(false);
  protected readonly searchTerm = signal('');
  protected readonly pages = computed(() => this.allPages()?.filter(isLinkable));
  /**
   * Counts the pages before filtering, so the search field doesn't disappear while the person
   * types. Five pages show no field, six do.
   */
  protected readonly canSearch = computed(() => (this.pages()?.length ?? 0) > MAX_PAGES_WITHOUT_SEARCH);
  protected readonly filteredPages = computed(() => {
    // The term and the page names are normalised in the same way, otherwise they might not match.
    // An empty term keeps every page.
    const term = normaliseForSearch(this.searchTerm().trim());
    return this.pages()?.filter(({ pageName }) => normaliseForSearch(pageName).includes(term));
  });
  protected readonly pageList = incrementalList(this.filteredPages, this.searchTerm);
  /**
   * Teams without a public page are left out, since there would be nothing to link to. The list is
   * empty while the labels are loading.
   */
  protected readonly teams = computed(() => {
    const liveLabels = (this.labels() ?? []).filter(isLive);
    const teams = liveLabels.map((label) => ({ label, pages: publicTeamPages(label) }));
    return teams.filter(({ pages }) => pages.length > 0);
  });
  protected readonly externalTarget: LinkTarget = { ...NO_TARGET, externalDestination: true };
  /**
   * Field initialisers run from top to bottom, so this must stay below externalTarget and
   * webPages. The address is worked out once, for the club at that time.
   */
  protected readonly registrationTarget: LinkTarget = {
    ...this.externalTarget,
    page: registrationPageUrl(this.webPages.currentClub),
  };
  /** For the join button, a link without a target already leads to the registration. */
  protected readonly showsRegistration = computed(
    () => !this.hidesOutside() && this.noTarget() !== 'website.links.registration',
  );
  protected readonly nowhere = NO_TARGET;
  protected readonly subMenuTarget: LinkTarget = { ...NO_TARGET, isSubmenu: true };
  protected readonly canEditWebsite = inject(SiteWriter).canEditSite(this.webPages.currentClub);
  /** The list marks pages that aren't public, because visitors don't see links to them. */
  protected readonly isPublic = isPublicPage;

  protected async choosePage({ url }: SitePage): Promise<void> {
    // Only the address of the page is kept. Starting from NO_TARGET clears the external and
    // submenu choices.
    await this.close({ ...NO_TARGET, page: url });
  }

  protected async createPage(): Promise<void> {
    const { currentClub } = this.webPages;
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    // Without "this", the name refers to the imported screen and not to this method. If that
    // screen closes without a page, the list stays open for another choice.
    const page = await this.modals.open(createPage, { currentClub }, modalStyle);
    if (page) {
      await this.choosePage(page);
    }
  }
}
