import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { BrivelMailService } from '@app/shared/data/brivel-mail.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { Contact } from '@common/wire/contacts';
import type { MailState, SentMail } from '@common/wire/manage-club';
import { TranslatePipe } from '@ngx-translate/core';
import { timelineFilter, type TimelineKind } from '../data/timeline-filter';

/** If there are more items than this, the reader can filter them. */
const MAX_UNFILTERED_ITEMS = 30;

const EMAIL_TIMEOUT_MS = 5000;

/** Shows the member's history in the club: changes of teams and family, and the emails that they got. */
@Component({
  selector: 'app-user-timeline',
  imports: [ionic, DateTimePipe, DependantInEventComponent, NotLoadedComponent, SafePipe, TranslatePipe],
  templateUrl: './user-timeline.component.html',
  styleUrl: './user-timeline.component.css',
})
export class UserTimelineComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly loader = inject(LoaderService);
  private readonly mail = inject(BrivelMailService);
  protected readonly roles = inject(RoleNamesService);

  readonly contact = input.required<Contact>();

  private readonly userAccountId = computed(() => this.contact().userAccountId);
  protected readonly timeline = resource({
    params: this.userAccountId,
    loader: ({ params: id }) => this.mail.getBrivelEmailEvents(id),
  });
  private readonly items = computed(() => {
    const loadedItems = this.timeline.hasValue() ? this.timeline.value() : false;
    return loadedItems || [];
  });
  protected readonly hasFilters = computed(() => this.items().length > MAX_UNFILTERED_ITEMS);
  protected readonly filterKinds: TimelineKind[] = ['info', 'email'];
  /** The kinds of items that the reader has hidden. */
  protected readonly timelineFilters = signal<ReadonlySet<TimelineKind>>(new Set());
  protected readonly visibleItems = computed(() => timelineFilter(this.items(), this.timelineFilters()));

  private readonly allContacts = toSignal(this.addressBook.viewAddressBook);
  private readonly contactMap = computed(
    () => new Map(this.allContacts()?.map((contact) => [contact.userAccountId, contact])),
  );

  protected readonly openedEmail = signal<SentMail | undefined>(undefined);
  /** The address of the opened email's text. It is empty if there is no text, and false if it couldn't be loaded. */
  protected readonly contentUrl = signal<string | false>('');
  protected readonly isModalOpen = signal(false);

  /** Loads the history again, for example after an email was sent. */
  reLoadTimeline(): void {
    this.timeline.reload();
  }

  protected findContact(userAccountId: number | undefined): Contact | undefined {
    return this.contactMap().get(userAccountId ?? 0);
  }

  /** What happened to an email, for each person who got it. */
  protected mailStatesOf({ data }: SentMail): MailState[] {
    return 'recipients' in data ? data.recipients : [data.content];
  }

  protected hasHappened = (timestamp: number) => timestamp > 0;

  protected notSentReason({ noSendReason }: MailState): string {
    return this.mail.convertNoSendReason(noSendReason);
  }

  /** Hides a kind of items, or shows it again. */
  protected filterToggle(kind: TimelineKind): void {
    const hiddenKinds = new Set(this.timelineFilters());
    if (hiddenKinds.has(kind)) {
      hiddenKinds.delete(kind);
    } else {
      hiddenKinds.add(kind);
    }
    this.timelineFilters.set(hiddenKinds);
  }

  protected async openContent(mail: SentMail): Promise<void> {
    if (!mail.forwardedEmailId) return;

    const contentUrl = await this.loadContentUrl(mail.forwardedEmailId);
    this.contentUrl.set(contentUrl);
    this.openedEmail.set(mail);
    this.isModalOpen.set(true);
  }

  /** Returns false if the server refuses the request or takes too long. */
  private async loadContentUrl(forwardedEmailId: number): Promise<string | false> {
    try {
      return await this.loader.withLoader(() => this.mail.getMailContent(forwardedEmailId), EMAIL_TIMEOUT_MS);
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
      return false;
    }
  }

  protected closeModal(): void {
    this.isModalOpen.set(false);
  }
}
