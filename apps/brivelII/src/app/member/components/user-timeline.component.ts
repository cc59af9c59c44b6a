import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { BrivelMailService } from '@app/manage-club/data/brivel-mail.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { Contact } from '@common/wire/contacts';
import type { MailState, SentMail } from '@common/wire/manage-club';
import { TranslatePipe } from '@ngx-translate/core';
import { timelineFilter, type TimelineKind } from '../data/timeline-filter';

/** If there are more items than this, the reader can filter them. */
const MANY = 30;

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

  private readonly id = computed(() => this.contact().userAccountId);
  protected readonly timeline = resource({
    params: this.id,
    loader: ({ params: id }) => this.mail.getBrivelEmailEvents(id),
  });
  private readonly items = computed(() => (this.timeline.hasValue() && this.timeline.value()) || []);
  protected readonly hasFilters = computed(() => this.items().length > MANY);
  protected readonly kinds: TimelineKind[] = ['info', 'email'];
  protected readonly timelineFilters = signal<ReadonlySet<TimelineKind>>(new Set());
  protected readonly shown = computed(() => timelineFilter(this.items(), this.timelineFilters()));

  private readonly everybody = toSignal(this.addressBook.viewAddressBook);
  private readonly contactMap = computed(
    () => new Map(this.everybody()?.map((contact) => [contact.userAccountId, contact])),
  );

  protected readonly openedEmail = signal<SentMail | undefined>(undefined);
  protected readonly contentUrl = signal<string | false>('');
  protected readonly isModalOpen = signal(false);

  /** Loads the history again, for example after an email was sent. */
  reLoadTimeline(): void {
    this.timeline.reload();
  }

  protected person(userAccountId: number | undefined): Contact | undefined {
    return this.contactMap().get(userAccountId ?? 0);
  }

  protected statesOf({ data }: SentMail): MailState[] {
    return 'recipients' in data ? data.recipients : [data.content];
  }

  protected isThere = (time: number) => time > 0;

  protected reasonOf({ noSendReason }: MailState): string {
    return this.mail.convertNoSendReason(noSendReason);
  }

  protected filterToggle(kind: TimelineKind): void {
    const filters = new Set(this.timelineFilters());
    if (!filters.delete(kind)) {
      filters.add(kind);
    }
    this.timelineFilters.set(filters);
  }

  protected async openContent(mail: SentMail): Promise<void> {
    const { forwardedEmailId } = mail;
    if (!forwardedEmailId) return;

    let url: string | false = false;
    try {
      url = await this.loader.withLoader(() => this.mail.getMailContent(forwardedEmailId), 5000);
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
    this.contentUrl.set(url);
    this.openedEmail.set(mail);
    this.isModalOpen.set(true);
  }

  protected closeModal(): void {
    this.isModalOpen.set(false);
  }
}
