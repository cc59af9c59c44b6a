/*
 * Shows the reported post, lets the reader choose among the officers responsible for it, and sends
 * them a chat message about it. `loadOfficers()` fills `allMembers`, from which `clubOfficers` and
 * then `selectedIds` are derived, and the comment box appears only once somebody is selected.
 * `sendReport` builds the message from the typed text, a link and a quote of the post, sends it to
 * the selected officers and closes the form. If there are no officers, the footer offers the
 * support page instead.
 */
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ChatService } from '@app/chats/data/chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { MembersService } from '@app/contacts/data/members.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { CommentInputBoxComponent } from '../components/comment-input-box.component';
import { NewsfeedCardComponent } from '../components/newsfeed-card.component';
import { postText } from '../data/newsfeed-posts';
import { NewsfeedService } from '../data/newsfeed.service';
import { officersForReport } from '../data/officers';

/** The form to report a post to the club's officers. */
@Component({
  selector: 'app-report-post',
  imports: [
    ionic,
    ModalHeadComponent,
    CommentInputBoxComponent,
    ContactRowComponent,
    NewsfeedCardComponent,
    NotLoadedComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="'home.newsfeed.report.title' | translate" />
    <ion-content>
      <app-newsfeed-card
        [currentClub]="currentClub()"
        [currentUserId]="currentUser().userAccountId"
        [cardData]="post()"
        [postItems]="post().postItems"
        [userFromMap]="author()"
        [showCardOptions]="false"
        (recordReaction)="newsfeed.recordReaction($event.newsfeedPostId, $event.reactionTypeId)"
      />
      @if (clubOfficers().length) {
        <div>
          <h2>{{ 'home.newsfeed.report.feedback' | translate }}</h2>
          <p class="soft">{{ 'home.newsfeed.report.explain' | translate }}</p>
          @if (clubOfficers().length > 1) {
            <p class="soft">{{ 'home.newsfeed.report.several' | translate }}</p>
          }
        </div>
      }
      @if (loadingWelfareUser()) {
        <ion-skeleton-text animated />
      } @else if (!allMembers()) {
        <app-not-loaded (retry)="loadOfficers()" />
      } @else if (clubOfficers().length) {
        <ion-list>
          @for (officer of clubOfficers(); track officer.userAccountId) {
            <app-contact
              [contact]="officer"
              [showCheckBox]="true"
              [disabled]="clubOfficers().length === 1"
              [selected]="selectedIds().has(officer.userAccountId)"
              (selectedChange)="selectOfficer(officer, $event)"
            />
          }
        </ion-list>
      }
    </ion-content>
    <ion-footer>
      @if (selectedIds().size) {
        <comment-input-box
          label="home.newsfeed.report.write"
          [sending]="sendReport.running()"
          (postComment)="sendReport.run($event)"
        />
      } @else if (allMembers() && !clubOfficers().length) {
        <p>
          {{ 'home.newsfeed.report.nobody' | translate }}
          <ion-button fill="outline" (click)="contactSupport()">{{
            'home.newsfeed.report.support' | translate
          }}</ion-button>
        </p>
      } @else if (allMembers()) {
        <p class="soft">{{ 'home.newsfeed.report.choose' | translate }}</p>
      }
      @if (sendReport.error(); as error) {
        <p role="alert">{{ error }}</p>
      }
    </ion-footer>
  `,
  styles: `
    ion-footer {
      padding-block-end: var(--ion-safe-area-bottom, 0);
      background: var(--card);
      box-shadow: 0 -1px var(--line);
    }
    h2 {
      font: var(--kit-title);
    }
    ion-footer p {
      display: grid;
      gap: var(--space-3);
      padding: var(--space-4);
      text-align: center;
    }
  `,
})
export class ReportPostComponent extends ModalScreen<void> implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly chats = inject(ChatService);
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MembersService);
  protected readonly newsfeed = inject(NewsfeedService);

  /**
   * The post as it was handed over on opening. It identifies the post in the feed and is the
   * fallback for `post`.
   */
  readonly card = input.required<NewsfeedPost>();

  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly feed = toSignal(this.newsfeed.watchNewsFeed(), { requireSync: true });
  /** The latest version of the post, with the reader's own reaction. */
  protected readonly post = computed(() => {
    const { newsfeedPostId } = this.card();
    // If the feed doesn't contain the post, the card that was passed in is shown, so the form
    // still works.
    return this.feed().feedPosts.find((post) => post.newsfeedPostId === newsfeedPostId) ?? this.card();
  });
  /**
   * `toObservable` defers reading `card`, because a required input can't be read yet while the
   * fields are initialised. `switchMap` drops the lookup for an earlier card. The value is
   * undefined until a contact arrives, which `quotePost()` allows for.
   */
  protected readonly author = toSignal(
    toObservable(this.card).pipe(
      switchMap(({ userAccountId }) => this.addressBook.getContact(userAccountId)),
    ),
  );
  /**
   * The template checks this before `allMembers`, which is also undefined during the first load.
   * Otherwise the message with the retry button would show while the request is still running.
   */
  protected readonly loadingWelfareUser = signal(true);
  /** Undefined until the members are loaded. */
  protected readonly allMembers = signal<Contact[] | undefined>(undefined);
  /** The officers to choose from. Their roles are shown in place of their teams. */
  protected readonly clubOfficers = computed(() => {
    // Before the members are loaded, an empty array is passed. The template therefore also checks
    // `allMembers()` before it says that there is nobody to report to.
    const officers = officersForReport(this.card(), this.allMembers() ?? []);
    // The spread makes a copy, so replacing `teams` and `body2` leaves the contacts in
    // `allMembers` unchanged.
    return officers.map((officer) => ({ ...officer, teams: this.describeRole(officer), body2: '' }));
  });
  /**
   * Holds only the reader's own ticks. Read `selectedIds` to find out who gets the report.
   */
  private readonly tickedIds = signal<ReadonlySet<number>>(new Set());
  /** If there is only one officer, they are always selected. */
  protected readonly selectedIds = computed(() => {
    // With one officer whose id is 7, the result is a set of just 7, whatever was ticked. With two
    // or more, it is the ticked ids, which are empty at first, so the comment box stays hidden
    // until one is chosen.
    const [firstOfficer, secondOfficer] = this.clubOfficers();
    const hasOnlyOne = !!firstOfficer && !secondOfficer;
    return hasOnlyOne ? new Set([firstOfficer.userAccountId]) : this.tickedIds();
  });

  protected readonly sendReport = new Task(async (text: string) => {
    // One match is enough to stop the whole report, even if other officers are selected too.
    // Nothing is sent and the form stays open.
    const isToThemselves = this.selectedIds().has(this.currentUser().userAccountId);
    if (isToThemselves) {
      void this.alerts.showMessage('events.detail.messageError', 'events.detail.sorryCantMessageYourself');
      return;
    }

    // For a post with the id 42, `data-link` becomes "reportedPost:42".
    const link = `<a class="internalLink" data-link="reportedPost:${this.card().newsfeedPostId}"><em>reported post</em></a>`;
    // The message is markup, so the typed text is escaped here and the quote in `quotePost()`.
    // Without that, a "<" in either would be read as the start of a tag.
    const message = this.chats.newMessage(
      `<strong>POST REPORTED</strong><br/> ${link} ${this.quotePost()}${escapeMarkup(text)}`,
    );
    // Awaited before closing, so if sending fails, `close()` is skipped and the form stays open.
    await this.chats.sendIndividually(message, [...this.selectedIds()]);
    await this.close();
  });

  ngOnInit(): void {
    void this.loadOfficers();
  }

  /**
   * Runs when the form opens and again from the retry button. Setting the loading flag first
   * brings the skeleton back during a retry.
   */
  protected async loadOfficers(): Promise<void> {
    this.loadingWelfareUser.set(true);
    const members = await this.members.getMembers();
    // An empty array is truthy and is kept, which leads to the text that there is nobody to report
    // to. Other results, such as null, become undefined and show the retry button.
    this.allMembers.set(members || undefined);
    this.loadingWelfareUser.set(false);
  }

  /** Says who has written what, because the author may delete or change the post before an officer opens it. */
  private quotePost(): string {
    const author = fullName(this.author() ?? {});
    const text = postText(this.post());
    // The author "Kim" and the text "Hello" give: Kim: “Hello”. An empty part is filtered out, so
    // a post without text gives only the name, with no colon.
    const quote = [author, text && `“${text}”`].filter(Boolean).join(': ');
    // Escaping comes after joining, and the line break is added last so that it remains markup. If
    // both parts are empty, the result is an empty string without a line break.
    return quote && `${escapeMarkup(quote)}<br/>`;
  }

  /** The officer's own title and their role in the club, such as "Head coach · Safeguarding". */
  private describeRole({ address }: Contact): string {
    // A contact without `clubAccesses` has neither title nor role, and the result is an empty
    // string.
    const { title = '', roleRef } = address.clubAccesses ?? {};
    const parts: string[] = [];
    // The founder of a club gets this English title automatically, so it isn't shown.
    const isAutomaticTitle = title === 'Treasurer' && roleRef === 'treasurer';
    // Both values must match: the title "Treasurer" with any other role is still shown.
    if (title && !isAutomaticTitle) {
      // The title is escaped because the result contains markup of its own.
      parts.push(`<strong>${escapeMarkup(title)}</strong>`);
    }
    if (roleRef) {
      parts.push(this.language.text(`clubTools.roles.refs.${roleRef}.title`));
    }
    return parts.join(' · ');
  }

  protected async contactSupport(): Promise<void> {
    // The form is closed first, so that the support page is opened only after the modal has
    // finished closing.
    await this.close();
    await this.pageOpener.open({ funcName: 'support' });
  }

  protected selectOfficer({ userAccountId }: Contact, isSelected: boolean): void {
    // A signal compares objects by identity, so changing the existing set in place wouldn't update
    // `selectedIds`. With 3 ticked, ticking 5 stores a new set of 3 and 5.
    const ids = new Set(this.tickedIds());
    if (isSelected) {
      ids.add(userAccountId);
    } else {
      ids.delete(userAccountId);
    }
    this.tickedIds.set(ids);
  }
}
