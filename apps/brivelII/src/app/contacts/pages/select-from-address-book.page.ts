import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  resource,
  signal,
  type Type,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { rowHeight } from '@app/shared/data/row-height';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isLive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { asyncScheduler, combineLatest, throttleTime } from 'rxjs';
import type { Picked, PickerHandBack } from '../contacts.screens';
import { AddressBookService } from '../data/address-book.service';
import { ContactLabelService } from '../data/contact-label.service';
import { ContactUtilsService } from '../data/contact-utils.service';
import { hasComms, isListed, type PickerAction, reachable, search } from '../data/member-picker';
import { MembersService } from '../data/members.service';

/** How many of the chosen members are shown with their portraits. */
const SHOWN = 30;

/**
 * Lets the person choose members: those whom they may contact, or those of a section, with a search through the whole
 * club.
 */
@Component({
  selector: 'app-select-from-address-book',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactRowComponent,
    LoadingStateComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './select-from-address-book.page.html',
  styleUrl: './select-from-address-book.page.css',
})
export class SelectFromAddressBookPage extends ModalScreen<Picked> {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly members = inject(MembersService);
  private readonly rights = inject(RightsService).rights;
  private readonly stack = inject(IonNav, { optional: true });

  readonly action = input.required<PickerAction>();
  readonly allowMultiple = input<boolean>();
  readonly isSupport = input<boolean>();
  readonly isManager = input<boolean>();
  readonly excludedContacts = input<number[]>();
  readonly parentSectionContactLabelIds = input<number[]>();
  readonly next = input<() => Promise<Type<unknown>>>();

  private readonly strip = viewChild<ElementRef<HTMLElement>>('strip');

  /** During a sync, the members change several times in a row, so they are updated at most once a second. */
  private readonly known = toSignal(
    combineLatest({
      contacts: this.addressBook.viewAddressBook,
      labels: this.labels.currentContactLabels,
      user: this.account.currentUser,
      club: this.account.clubService.currentClub,
    }).pipe(throttleTime(1000, asyncScheduler, { leading: true, trailing: true })),
    { initialValue: { contacts: undefined, labels: undefined, user: noUser, club: noClub } },
  );

  protected readonly row = rowHeight(24, 44);
  protected readonly bySection = computed(() => ['inviteToEvent', 'addToTeam'].includes(this.action()));
  private readonly excluded = computed(() => new Set(this.excludedContacts()));
  private readonly administrator = computed(() => this.rights().clubAdmin);
  /**
   * True if the person is in no team yet, so that they can contact nobody. This doesn't matter for events and teams,
   * where they choose from a section.
   */
  protected readonly isAlone = computed(
    () =>
      !this.isSupport() &&
      !this.bySection() &&
      !!this.known().contacts?.length &&
      !this.administrator() &&
      !this.known().user.addressLabels?.some(isLive),
  );

  private readonly section = resource({
    params: shallowEqualComputed(() => (this.bySection() && this.known().labels ? true : undefined)),
    loader: async () => {
      const { labels = [], club, contacts } = untracked(this.known);
      const sections = (this.parentSectionContactLabelIds() ?? []).filter((id) => id > 0);
      const found = await this.members.getMembersInSections(sections, labels, contacts);
      if (!found) return false;

      const offered = (contact: Contact) => isListed(contact, club) && contact.deleted === -1;
      const allMembers = this.named(found.allMembers.filter(offered));
      const within = new Set(found.membersInSection.map(({ userAccountId }) => userAccountId));
      return { allMembers, inSection: allMembers.filter(({ userAccountId }) => within.has(userAccountId)) };
    },
  });
  protected readonly searchesClub = this.section.isLoading;
  private readonly ofSection = computed(() => this.section.value() || undefined);
  private readonly hasFailed = computed(() => !this.section.isLoading() && this.section.value() === false);

  private readonly isWhole = toSignal(this.addressBook.full2022AddressBookReady);
  /** True while a new device only knows a few of the members. */
  private readonly isSeeking = computed(() => !this.bySection() && !this.isWhole());
  /** The members to choose from, undefined while they load, or false if that failed. */
  protected readonly offer = computed(() => {
    if (this.hasFailed()) return false;
    return this.isSeeking() ? undefined : this.contacts();
  });
  /** The members to choose from, or undefined while they load. */
  protected readonly contacts = computed(() => {
    // Somebody who is waiting for a team can still write to the administrators.
    if (this.isAlone() && this.action() !== 'newChat') return [];
    if (this.bySection()) {
      const { inSection } = this.ofSection() ?? {};
      return inSection?.filter(({ userAccountId }) => !this.excluded().has(userAccountId));
    }

    const { contacts, labels, user, club } = this.known();
    if (!contacts?.length || !labels) return undefined;
    if (this.isSupport()) return this.named(contacts);
    return this.named(
      reachable(contacts, {
        action: this.action(),
        user,
        club,
        labels,
        administrator: this.administrator(),
        excluded: this.excluded(),
        manages: this.labels.managedBy(user),
      }),
    );
  });
  /** True if the person can contact nobody until a manager adds them to a team. This can't happen to administrators. */
  protected readonly waits = computed(
    () =>
      this.isAlone() || (!this.administrator() && !hasComms(this.known().user, this.known().labels ?? [])),
  );
  /** True if the club hasn't accepted the person yet. Until then, they can contact nobody. */
  protected readonly inWaitingRoom = computed(() => !this.isSupport() && isWaiting(this.known().user));
  /**
   * True if an administrator wants to write to somebody. They can contact everybody, so if the list is empty, the club
   * has no other members.
   */
  protected readonly begins = computed(
    () => this.administrator() && ['newChat', 'newGroup'].includes(this.action()),
  );

  protected readonly typed = signal('');
  protected readonly entries = computed(() =>
    search(this.typed(), this.contacts() ?? [], {
      allMembers: this.ofSection()?.allMembers,
      excluded: this.excluded(),
    }),
  );

  /** What the person has entered on the next page. */
  private newConversation: unknown;
  protected readonly selected = signal<ReadonlySet<number>>(new Set());
  protected readonly selectedUsers = computed(() => {
    const source = this.ofSection()?.allMembers ?? this.contacts() ?? [];
    return source.filter(({ userAccountId }) => this.selected().has(userAccountId));
  });
  protected readonly shownUsers = computed(() => this.selectedUsers().slice(0, SHOWN));
  protected readonly continues = computed(() => this.action() === 'newGroup' && !this.isSupport());
  protected readonly offersNew = computed(
    () => this.action() === 'addToTeam' || (this.action() === 'newChat' && this.isManager()),
  );

  constructor() {
    super();
    void this.addressBook.whole();
  }

  protected askAgain(): void {
    this.section.reload();
  }

  protected pick(contact: Contact): void {
    if (this.allowMultiple()) {
      this.mark(contact, !this.selected().has(contact.userAccountId));
    } else if (!this.bySection() && this.action() !== 'newGroup') {
      void this.close(contact.userAccountId);
    }
  }

  protected mark({ userAccountId }: Contact, picked: boolean): void {
    const selected = new Set(this.selected());
    if (picked) {
      selected.add(userAccountId);
    } else {
      selected.delete(userAccountId);
    }
    this.selected.set(selected);
    if (!picked) return;
    // The new portrait has to be rendered first.
    setTimeout(() => this.strip()?.nativeElement.scrollTo({ left: 10_000, behavior: 'smooth' }));
  }

  protected selectAllSupport(): void {
    const listed = this.entries().flatMap((entry) =>
      'contact' in entry ? [entry.contact.userAccountId] : [],
    );
    this.selected.set(new Set(listed));
  }

  protected async done(): Promise<void> {
    const next = this.next();
    if (!next || !this.stack) return this.close({ contacts: this.selectedUsers() });
    await this.stack.push(await next(), {
      selectedUsers: this.selectedUsers(),
      newConversation: this.newConversation,
      callBack: this.myCallbackFunction,
    });
  }

  /** Called when the person returns from the next page to change their choice. */
  private readonly myCallbackFunction = async ({
    newConversation,
    selectedUsers,
  }: PickerHandBack): Promise<void> => {
    this.newConversation = newConversation;
    this.selected.set(new Set(selectedUsers.map(({ userAccountId }) => userAccountId)));
  };

  protected addNewMember(): void {
    void this.close('selectedNew');
  }

  private named(contacts: Contact[]): Contact[] {
    const { labels, club } = untracked(this.known);
    return this.contactUtils.sortContacts(
      this.contactUtils.calcAllTeams(contacts, labels ?? [], club.addressBookId),
    );
  }
}
