/*
 * Decides which actions a reader gets below an article, and runs them. The buttons depend on
 * signals computed from the article, the club, the signed-in user and the address book, so they
 * follow a change in any of these. Sharing and republishing run as tasks whose running state
 * disables their buttons, while the other actions open a modal or a chat. An edit ends with a
 * fresh copy of the article going to the parent, which owns the `page` input.
 */
import { Component, computed, inject, Injector, input, linkedSignal, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { UserAccountService } from '@app/session/data/user-account.service';
import { internalLink } from '@app/shared/data/app-links';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isDeletedMember, isWaiting } from '@common/members';
import { isPublicPage } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { PageSharingService } from '../data/page-sharing.service';
import { RoPublishService } from '../data/ro-publish.service';
import { SiteWriter } from '../data/site-writer';
import { pageEditor, requestFeature } from '../website.screens';

/** Buttons below an article: share it, feature it, edit it or write to its author. */
@Component({
  selector: 'app-article-actions',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isPublic()) {
      <ion-button fill="outline" size="small" [disabled]="share.running()" (click)="share.run()">
        <ion-icon slot="start" name="share-outline" />{{ 'website.article.share' | translate }}
      </ion-button>
      @if (showFeature()) {
        <ion-button fill="outline" size="small" (click)="openFeatureRequest()">
          <ion-icon slot="start" name="megaphone-outline" />{{ 'website.article.feature' | translate }}
        </ion-button>
      }
    }
    @if (showEdit()) {
      <ion-button fill="outline" size="small" (click)="editArticle()">
        <ion-icon slot="start" name="create-outline" />{{ 'website.article.edit' | translate }}
      </ion-button>
      @if (isPublic() && !isRepublished()) {
        <ion-button fill="outline" size="small" [disabled]="republish.running()" (click)="republish.run()">
          <ion-icon slot="start" name="cloud-upload-outline" />{{ 'website.article.publish' | translate }}
        </ion-button>
      }
    }
    @if (showMessageAuthor()) {
      <ion-button fill="outline" size="small" (click)="messageAuthor()">
        <ion-icon slot="start" name="chatbubble-outline" />{{ 'website.article.author' | translate }}
      </ion-button>
    }
    @if (page().data.visible === 'teamOnly') {
      <span class="chip">{{ 'website.article.teamOnly' | translate }}</span>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-2);
      margin-block-start: var(--space-4);
    }
  `,
})
export class ArticleActionsComponent {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chatOpener = inject(OpenChatService);
  /**
   * Kept for `republish`, which needs a service after an `await`, where `inject()` no longer
   * works.
   */
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly sitePages = inject(RoPublishService);
  private readonly sharing = inject(PageSharingService);
  private readonly writer = inject(SiteWriter);

  readonly page = input.required<SitePage>();
  readonly club = input.required<ClubRecord>();
  /** Emits the article after it was edited. */
  readonly changed = output<SitePage>();

  /**
   * `requireSync` makes `toSignal` throw if the account has no user to emit at once. In return,
   * `user()` has no undefined state to handle below.
   */
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  /**
   * Hides the publish button after a successful run. A plain computed could not be set by
   * `republish`, and a plain signal would stay true for the next article; this one falls back to
   * false whenever `page` receives a new object.
   */
  protected readonly isRepublished = linkedSignal({ source: this.page, computation: () => false });
  protected readonly isPublic = computed(() => isPublicPage(this.page()));
  /**
   * Needs both promoted content in the club's site data and a user who is not waiting. The
   * template also asks for a public page before it shows the button.
   */
  protected readonly showFeature = computed(
    () => !!this.club().sitesData?.sitesContent?.promotedContent && !isWaiting(this.user()),
  );
  /**
   * Uses `||` and not `??`, so an id of 0 on the page also falls through to the one in `data`.
   * With 0 on the page and 12 in `data` the result is 12; with neither, it is 0.
   */
  private readonly authorId = computed(() => this.page().authorId || this.page().data.authorId || 0);
  /** Whether the person can edit the article. Webmasters can, and so can the author of an event's report. */
  protected readonly showEdit = computed(() => {
    // Authorship alone is not enough: user 7 gets no edit button from an article of their own
    // unless it belongs to an event.
    const isOwnReport = !!this.page().data.eventFixtureId && this.authorId() === this.user().userAccountId;
    return this.writer.canEditSite(this.club()) || isOwnReport;
  });
  private readonly addressBookContacts = toSignal(this.addressBook.viewAddressBook);
  protected readonly showMessageAuthor = computed(() => {
    // The value is not used. Reading the signal makes this computed run again when the address
    // book emits, so the button can appear once the author's contact has arrived.
    this.addressBookContacts();
    const author = this.addressBook.getContactSync(this.authorId());
    // Leaves out unknown authors, deleted members and the user's own articles, as nobody needs a
    // chat with themselves.
    return !!author && !isDeletedMember(author) && this.authorId() !== this.user().userAccountId;
  });

  protected readonly share = new Task(() => this.sharing.share(this.page(), this.club()));

  protected async openFeatureRequest(): Promise<void> {
    const inputs = { page: this.page(), currentClub: this.club(), currentUser: this.user() };
    // A tap outside does not close the form, so a half-written request is not lost that way.
    const isSent = await this.modals.open(requestFeature, inputs, { backdropDismiss: false });
    if (isSent) {
      // Runs only after a request was sent. Closing the form without sending leaves the
      // publication state alone.
      await this.sharing.publishIfNeeded(this.page(), this.club());
    }
  }

  protected async editArticle(): Promise<void> {
    const modalStyle = { id: 'diy-page', cssClass: 'diy-page' };
    const isEdited = await this.modals.open(pageEditor, { webPage: this.page() }, modalStyle);
    if (!isEdited) return;

    // The editor's result only tells whether something changed, so the article is loaded again by
    // its address. If loading gives nothing or "error", no event is emitted and the parent keeps
    // the copy it has.
    const page = await this.sitePages.loadPage(this.page().url, this.club());
    if (page && page !== 'error') {
      this.changed.emit(page);
    }
  }

  /** Publishes the article and all pages that list it. */
  protected readonly republish = new Task(async () => {
    // The publishing code is loaded on demand, when someone first presses the button, and stays
    // out of the code that every reader of an article needs.
    const { PublishService } = await import('../data/publish.service');
    const publisher = this.injector.get(PublishService);
    const isPublished = await publisher.publishRelative(this.page());
    // A false result keeps the button visible, so the person can try again.
    this.isRepublished.set(isPublished);
  });

  /** Opens a chat with the author, and starts a message with a link to the article. */
  protected async messageAuthor(): Promise<void> {
    const { title, url } = this.page();
    const linkText = `${this.language.text('website.article.open')}...`;
    const link = internalLink(`report:${url}`, linkText);
    // The message is markup, so the title is escaped before it goes between the tags. Otherwise a
    // "<" in a title could be read as the start of a tag.
    const message = `Re: <em>${escapeMarkup(title)}</em> ${link}`;
    await this.chatOpener.closeModalsAndOpenChat(this.authorId(), message);
  }
}
