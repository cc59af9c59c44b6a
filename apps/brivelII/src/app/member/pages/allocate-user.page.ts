/*
 * Shows members as a row of cards that can be swiped, and follows which card is visible. The
 * inputs decide where the members come from: an id gives a member with their children, `users`
 * gives a fixed list, and without both the members without a team are loaded. All three sources
 * end in `viewRelatedContacts`. The scroll position sets `activeSlideIndex`, and the two together
 * determine who can be written to. Loading, filtering and selection are signals, so a new input or
 * a new address book updates the cards without an explicit reload.
 */
import {
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { relativeIds } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { map, of, switchMap } from 'rxjs';
import { MemberCardComponent } from '../components/member-card.component';
import { MemberContactService } from '../data/member-contact.service';
import { contactDetail } from '../member.screens';

/** Puts members on teams: a member with their children, the given `users`, or everybody who isn't on a team yet. */
@Component({
  selector: 'app-allocate-user',
  imports: [ionic, ModalHeadComponent, MemberCardComponent, TranslatePipe],
  templateUrl: './allocate-user.page.html',
  styleUrl: './allocate-user.page.css',
})
export class AllocateUserComponent extends ModalScreen<void> {
  /**
   * The initializers of the fields below use these services as soon as the component is created.
   * Initializers run from top to bottom, so the services have to stay above those fields.
   */
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly toasts = inject(ToastService);
  private readonly contacting = inject(MemberContactService);
  private readonly modals = inject(ModalService);

  /**
   * Takes precedence over `users`: if both are set, the cards show this member and their children.
   */
  readonly userAccountId = input<number>();
  readonly users = input<Contact[]>();
  /** True if the page is open beside a table of members, which has to be told about changes. */
  readonly adminView = input<boolean>();

  /**
   * Undefined until the template has rendered the element, so `slideChange` and `slideTo` both
   * allow for its absence.
   */
  private readonly slides = viewChild<ElementRef<HTMLElement>>('slides');

  /**
   * Starts with `noUser` instead of undefined, so that `messageRecipient` can read the id before
   * the account has arrived.
   */
  protected readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  protected readonly clubRoles = toSignal(inject(ClubRolesService).watchClubRoles());
  /**
   * Undefined until the labels arrive. The `labels &&` passes a missing tree on as it is, so that
   * `flattenLabelTree` isn't called without one.
   */
  protected readonly theContactLabels = toSignal(
    this.labels.currentContactLabels.pipe(
      map((labels) => labels && this.labels.flattenLabelTree(false, false, labels)),
    ),
  );

  /**
   * An empty `users` array still counts as given, because an array is truthy. The page then shows
   * no cards, and doesn't load the members without a team.
   */
  private readonly showsMembersWithoutTeam = computed(() => !this.userAccountId() && !this.users());
  /**
   * The list is requested only if the page needs it. When the inputs change, `switchMap` drops the
   * subscription to the earlier list, and `of(undefined)` clears the value, which also empties
   * `membersToAllocate`.
   */
  private readonly membersWithoutTeam = toSignal(
    toObservable(this.showsMembersWithoutTeam).pipe(
      switchMap((isNeeded) =>
        isNeeded ? this.labels.getUnAllocated(this.addressBook.currentClub) : of(undefined),
      ),
    ),
  );
  /**
   * Members stay in this list when they are put on a team. Otherwise they would disappear while somebody is still
   * choosing their teams.
   */
  private readonly membersToAllocate = linkedSignal<Contact[] | undefined, Contact[] | undefined>({
    source: this.membersWithoutTeam,
    // Merges the new list into the one already shown. If members 3 and 7 are listed and the source
    // now has 7 and 9, the result is 3, 7, 9: member 3 stays although they have a team now, and
    // only 9 is added.
    computation: (membersWithoutTeam, previous) => {
      // The undefined result also becomes the previous value, so the next list starts afresh
      // instead of being added to old members.
      if (!membersWithoutTeam) return undefined;

      const listedMembers = previous?.value ?? [];
      const listedIds = new Set(listedMembers.map(({ userAccountId }) => userAccountId));
      const newMembers = membersWithoutTeam.filter(({ userAccountId }) => !listedIds.has(userAccountId));
      // Newcomers go to the end. If they were put in front, `activeSlideIndex` would suddenly
      // point to a different member.
      return [...listedMembers, ...newMembers];
    },
  });
  /**
   * `viewRelatedContacts` reads this signal to learn that the address book has loaded or changed.
   */
  private readonly allContacts = toSignal(this.addressBook.viewAddressBook);
  /** The members on the cards. Undefined while they are loaded. */
  protected readonly viewRelatedContacts = computed(() => {
    const userAccountId = this.userAccountId();
    // With `??`, an empty `users` array is used as it is, and only a missing one leads to the
    // members without a team.
    if (!userAccountId) return this.users() ?? this.membersToAllocate();

    // Reading `allContacts()` first makes this computation run again whenever the address book
    // emits, even if `getContactSync` itself isn't tracked. Until the first emission, the result
    // is undefined, which means loading.
    const member = this.allContacts() && this.addressBook.getContactSync(userAccountId);
    if (!member) return undefined;

    const childrenIds = relativeIds(member.dependants, member.addressBookId);
    // A child who can't be found becomes an empty array, which `flatMap` removes. With the ids 21
    // and 22, of which only 21 is found, the cards are the member and child 21.
    const children = childrenIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    return [member, ...children];
  });

  /**
   * A position in `viewRelatedContacts`, counted from 0. It is set from the scroll position in
   * `slideChange`.
   */
  protected readonly activeSlideIndex = signal(0);
  protected readonly sendNotifications = signal(true);

  /**
   * The visible member, if it is possible to write to them. This excludes the reader and members without an account.
   */
  protected readonly messageRecipient = computed(() => {
    // Gives undefined while the members are loading, and also if the index is past the end of a
    // list that has become shorter.
    const visibleMember = this.viewRelatedContacts()?.[this.activeSlideIndex()];
    if (!visibleMember) return undefined;

    const isReader = visibleMember.userAccountId === this.currentUser().userAccountId;
    // The flag is read in reverse: a member whose `contactAccount` is set has no account of their
    // own to write to.
    const hasAccount = !visibleMember.address.contactAccount;
    return hasAccount && !isReader ? visibleMember : undefined;
  });

  protected async sendMessage(): Promise<void> {
    // The recipient is read once and checked here too, so a call without a possible recipient does
    // nothing.
    const member = this.messageRecipient();
    if (member) {
      // `ContactDetailPage` passes `!this.isPage` in this place, so `true` corresponds to a page
      // that is open in a modal or a stack.
      await this.contacting.openChat(member, true);
    }
  }

  /** Opens the member's page, from which the reader can return to the teams. */
  protected async openMember({ userAccountId }: Contact): Promise<void> {
    // With the source `allocate`, `ContactDetailPage` starts on its `allocate` segment when it
    // isn't a page of its own. It also opens relatives in a further modal then, unless it is in a
    // stack.
    await this.modals.open(contactDetail, { contactId: userAccountId, adminSource: 'allocate' });
  }

  protected toggleNotifications(): void {
    // The new value is kept in a constant, so that the signal and the message agree. Switching
    // from true to false shows `allocateUsers.wontHear`.
    const sendNotifications = !this.sendNotifications();
    this.sendNotifications.set(sendNotifications);
    const message = sendNotifications ? 'allocateUsers.willHear' : 'allocateUsers.wontHear';
    void this.toasts.presentToast(message);
  }

  protected slideChange(): void {
    const slides = this.slides()?.nativeElement;
    if (!slides) return;

    // Each card is taken to be as wide as the visible area. With a width of 400, a scroll position
    // of 790 gives 1.975, rounded to index 2. The index changes halfway between two cards: 190
    // still gives 0, and 200 gives 1.
    const visibleIndex = Math.round(slides.scrollLeft / slides.clientWidth);
    this.activeSlideIndex.set(visibleIndex);
  }

  protected slideTo(index: number): void {
    const slides = this.slides()?.nativeElement;
    // Reverses the calculation in `slideChange`: index 2 at a width of 400 scrolls to 800.
    // `activeSlideIndex` isn't set here, because it follows from the scroll position. Without the
    // element, `?.` skips the whole call, including its arguments, so `clientWidth` isn't read
    // from undefined.
    slides?.scrollTo({ left: index * slides.clientWidth, behavior: 'smooth' });
  }
}
