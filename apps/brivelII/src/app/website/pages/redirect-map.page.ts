/*
 * Lists the redirects of a club's website in a modal and edits one of them at a time. The rows
 * combine pages that carry a previous address with the links from RedirectsService, and the list
 * appears once both have arrived. Three signals hold the form: editedLink is the current input and
 * also decides whether the form is visible, originalLink is the stored version, and linkTarget
 * feeds the target picker. openForm fills all three, and saving or deleting closes the form after
 * RedirectsService reports success. The Done button runs saveAndClose, which deals with an open
 * form before it closes the modal.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Loadable } from '@common/loadable';
import { isDeepEqual } from '@common/merge-changes';
import type { RedirectLink, SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { type LinkTarget, NO_TARGET, targetName } from '../data/link-target';
import { RedirectsService } from '../data/redirects.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/**
 * The presence of pageObj decides how a row is edited: editLink opens the page's own screen if it
 * is set, and the form in this modal if it isn't.
 */
type RedirectRow = RedirectLink & {
  /** The page that replaces the old address. Undefined for redirects from the website's settings. */
  pageObj?: SitePage;
};
/**
 * Both the start value of a new redirect and the value that saveAndClose compares it with. A new
 * form in which nothing was entered therefore counts as unchanged and closes without a question.
 */
const emptyLink: RedirectLink = { oldLink: '', newLink: '' };

/** Edits the redirects from old addresses of the club's website. */
@Component({
  selector: 'app-redirect-map',
  imports: [ionic, AdvanceSelectOptionComponent, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.redirects.title' | translate" />
    <ion-content>
      <p class="soft">{{ 'website.redirects.more' | translate }}</p>
      @if (editedLink(); as link) {
        <section class="card">
          <ion-input
            labelPlacement="stacked"
            [label]="'website.redirects.old' | translate"
            [value]="link.oldLink"
            (ionInput)="
              editedLink.set({ oldLink: ($event.detail.value ?? '').trim(), newLink: link.newLink })
            "
          />
          <app-advance-select-option
            [hidesOutside]="true"
            [target]="linkTarget()"
            (targetChange)="setLinkTarget($event)"
          />
          <div class="buttons">
            <ion-button
              size="small"
              [disabled]="!isLinkComplete() || saveLink.running()"
              (click)="saveLink.run()"
              >{{ 'Save' | translate }}</ion-button
            >
            <ion-button fill="outline" size="small" (click)="closeForm()">{{
              'Cancel' | translate
            }}</ion-button>
            @if (originalLink()) {
              <ion-button fill="outline" size="small" color="danger" (click)="deleteLink()">{{
                'Delete' | translate
              }}</ion-button>
            }
          </div>
        </section>
      }
      @if (loadingState() === true) {
        @if (redirectRows().length) {
          <p class="soft columns">
            <span>{{ 'website.redirects.old' | translate }}</span>
            <span>{{ 'website.links.to' | translate }}</span>
          </p>
        }
        <ul class="card list">
          @for (row of redirectRows(); track $index) {
            <li>
              <span class="old">{{ row.oldLink }}</span>
              <ion-icon size="small" name="arrow-forward" />
              <span class="new">{{ pageNameOf(row.newLink) }}</span>
              @if (!editedLink()) {
                <ion-button
                  fill="clear"
                  [attr.aria-label]="'website.editNamed' | translate: { name: row.oldLink }"
                  (click)="editLink(row)"
                >
                  <ion-icon slot="icon-only" name="create-outline" />
                </ion-button>
              }
            </li>
          } @empty {
            <li>{{ 'website.redirects.none' | translate }}</li>
          }
        </ul>
        @if (!editedLink()) {
          <ion-button fill="outline" (click)="addLink()">
            <ion-icon slot="start" name="add-outline" />{{ 'website.redirects.add' | translate }}
          </ion-button>
        }
      } @else {
        <app-loading-state [value]="loadingState()" (retry)="reloadMissing()" />
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="saveLink.running()" (click)="saveAndClose()">{{
          'Done' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    li {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 52px;
      padding-inline: var(--space-4) 0;
      overflow-wrap: anywhere;
    }
    .old,
    .new {
      flex: 1;
    }
    .columns {
      display: grid;
      grid-template-columns: 1fr 1fr;
      padding-inline: var(--space-4);
    }
    .buttons {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
  `,
})
export class RedirectMapComponent extends ModalScreen<void> {
  private readonly modals = inject(ModalService);
  private readonly redirects = inject(RedirectsService);
  private readonly settings = inject(SiteSettingsService);
  private readonly webPages = inject(WebPagesService);

  /**
   * Undefined until the labels arrive. pageNameOf uses an empty list until then, and the names in
   * the rows are worked out again afterwards because it reads the signal.
   */
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly language = inject(LanguageService);
  /**
   * With requireSync, the observable must emit as soon as it is subscribed to, otherwise toSignal
   * throws. In return, club() has a value from the start.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * Like links below, this has no initial value. Undefined is what missingSources takes as "not
   * loaded yet", so an initial value of [] would show an empty list instead of the loading state.
   */
  private readonly pages = toSignal(this.webPages.getViewAllPages());
  private readonly links = toSignal(this.redirects.getViewRedirectLinks());
  /**
   * All redirects: those from the website's settings, and those of pages that had another address on the club's
   * previous website.
   */
  protected readonly redirectRows = computed((): RedirectRow[] => {
    // Returning an array of one or no items lets flatMap filter and convert in one step. A page
    // with currentSiteUrl "/old-news" and url "/news" gives the row "/old-news" to "/news", and a
    // page with an empty or undefined currentSiteUrl gives no row.
    const pageRedirects = (this.pages() ?? []).flatMap((page) => {
      const { currentSiteUrl: previousUrl, url } = page;
      return previousUrl ? [{ oldLink: previousUrl, newLink: url, pageObj: page }] : [];
    });
    const otherRedirects = this.links() ?? [];
    return [...pageRedirects, ...otherRedirects];
  });
  /** True when the pages and the website's settings are loaded, and false if this has failed. */
  protected readonly loadingState = computed((): Loadable<true> => {
    // There are three results: true for loaded, undefined for still loading, and false for failed.
    // One failed source is enough for false, even if the other is still loading, so the person can
    // retry at once.
    const missingSources = this.missingSources();
    if (!missingSources.length) return true;
    const hasFailed = missingSources.some((source) => source.loadingState() === false);
    return hasFailed ? false : undefined;
  });
  /**
   * Lists the services whose data hasn't arrived, for loadingState to inspect and reloadMissing to
   * retry. An empty array is truthy, so a club without pages or redirects counts as loaded.
   */
  private readonly missingSources = computed(() => {
    const sources: (WebPagesService | SiteSettingsService)[] = [];
    if (!this.pages()) {
      sources.push(this.webPages);
    }
    // The links are read through RedirectsService, but the service to watch and retry is
    // SiteSettingsService.
    if (!this.links()) {
      sources.push(this.settings);
    }
    return sources;
  });
  /**
   * Undefined means that the form is closed. While it is set, the template hides the edit and add
   * buttons, so another row can't replace input that isn't saved yet.
   */
  protected readonly editedLink = signal<RedirectLink | undefined>(undefined);
  /**
   * Undefined for a new redirect, in which case the template shows no Delete button and save
   * receives no previous version.
   */
  protected readonly originalLink = signal<RedirectLink | undefined>(undefined);
  /**
   * Kept beside editedLink because the picker works with a whole LinkTarget, while a redirect
   * stores just the page address.
   */
  protected readonly linkTarget = signal<LinkTarget>(NO_TARGET);
  /**
   * Both addresses must be non-empty. The Save button and saveAndClose rely on this same check.
   */
  protected readonly isLinkComplete = computed(() => {
    const link = this.editedLink();
    return !!link?.oldLink && !!link.newLink;
  });

  protected reloadMissing(): void {
    // Retries just the sources without data, so a list that has already loaded isn't requested
    // again.
    for (const source of this.missingSources()) {
      source.retryLoading();
    }
  }

  protected pageNameOf(pageUrl: string): string {
    // targetName expects a LinkTarget, so the address is wrapped in one whose other fields keep
    // the values of NO_TARGET.
    const target = { ...NO_TARGET, page: pageUrl };
    const translatePart = (part: string) => this.language.text(`website.links.${part}`);
    return targetName(target, this.pages() ?? [], this.labels() ?? [], translatePart);
  }

  protected addLink(): void {
    this.openForm(emptyLink);
  }

  /**
   * Destructuring takes pageObj off the row, so the form, the comparison in saveAndClose and the
   * saved value work with the plain redirect.
   */
  protected async editLink({ pageObj, ...link }: RedirectRow): Promise<void> {
    if (!pageObj) {
      // The same link serves as input and as original, so a form that is opened and left untouched
      // has no changes.
      this.openForm(link, link);
      return;
    }

    // The previous address is part of the page itself, so the page is opened for editing instead.
    // The form signals stay as they are.
    const inputs = { pageData: pageObj, noContent: true, currentClub: this.club() };
    const modalStyle = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    await this.modals.open(createPage, inputs, modalStyle);
  }

  protected setLinkTarget(target: LinkTarget): void {
    this.linkTarget.set(target);
    // Only the page part of the target goes into the redirect. If the form is closed, the link
    // stays undefined, so a late event from the picker can't open it again.
    this.editedLink.update((link) => (link ? { ...link, newLink: target.page } : undefined));
  }

  /**
   * Shared by the Save button and saveAndClose. Its running state disables Save and Done, which
   * prevents a second save in the meantime.
   */
  protected readonly saveLink = new Task(async () => {
    const link = this.editedLink();
    if (!link) return;
    // The original tells the service which redirect is replaced. If the result is false, the form
    // stays open and the input is kept.
    const isSaved = await this.redirects.save(link, this.originalLink());
    if (isSaved) {
      this.closeForm();
    }
  });

  /**
   * Closes the list. A redirect that is still being edited is saved first. If it is incomplete, the app asks whether to
   * discard it.
   */
  protected async saveAndClose(): Promise<void> {
    const editedLink = this.editedLink();
    const originalLink = this.originalLink() ?? emptyLink;
    // Compares by content, because each edit creates a new object. Changing "/a" to "/b" and back
    // to "/a" therefore counts as no change.
    const hasChanges = !!editedLink && !isDeepEqual(editedLink, originalLink);
    if (!hasChanges) {
      await this.close();
      return;
    }
    if (!this.isLinkComplete()) {
      await this.goBackOrClose();
      return;
    }

    await this.saveLink.run();
    // The task's outcome is read from the form: saveLink closes it after a successful save. If it
    // is still open, the modal stays open too.
    const isSaved = !this.editedLink();
    if (isSaved) {
      await this.close();
    }
  }

  protected async deleteLink(): Promise<void> {
    // Deletes the stored version, not the edited one, so addresses that were changed in the form
    // but not saved don't affect which redirect is removed.
    const link = this.originalLink();
    if (!link) return;
    const isDeleted = await this.redirects.delete(link);
    if (isDeleted) {
      this.closeForm();
    }
  }

  protected closeForm(): void {
    // Clearing editedLink is enough to close the form. The other two signals keep their old
    // values, which openForm overwrites the next time.
    this.editedLink.set(undefined);
  }

  /**
   * Sets all three form signals together, so nothing remains from an earlier redirect. Leaving out
   * originalLink marks the redirect as new.
   */
  private openForm(link: RedirectLink, originalLink?: RedirectLink): void {
    this.originalLink.set(originalLink);
    this.linkTarget.set({ ...NO_TARGET, page: link.newLink });
    this.editedLink.set(link);
  }
}
