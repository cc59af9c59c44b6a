import {
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  linkedSignal,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactsListService } from '@app/contacts/data/contacts-list.service';
import { changeClub } from '@app/home/home.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { readDraft, storeDraft } from '@app/session/data/drafts';
import { LogOutService } from '@app/session/data/log-out.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { clubWebsiteUrl } from '@app/shared/data/club-website-url';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubRegisterPreviewService } from '../data/club-register-preview.service';
import { ClubRegisterService } from '../data/club-register.service';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';
import { acceptedChildren, isFamilyAccepted, waitingFamilyMembers } from '../data/waiting-people';
import { profileImageSlides } from '../registration.screens';

/** After this time, people are asked for the required answers even if the club doesn't make its form compulsory. */
const ANSWERS_DEADLINE_MS = 7 * DAY_MS;
const MESSAGE_TAB = 0;
const STATUS_TAB = 1;

/** Shown while people wait until the club accepts them. They can write a message to the club here. */
@Component({
  selector: 'app-club-waiting',
  imports: [ionic, ClubCrestComponent, TranslatePipe, UserImageComponent],
  templateUrl: './club-waiting.page.html',
  styleUrl: './club-waiting.page.css',
})
export class ClubWaitingPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly logOut = inject(LogOutService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly justRegistered = !inject(ClubRegisterService).showChangeClub;

  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  private readonly clubs = toSignal(this.account.clubService.clubsSubscriber, { initialValue: [] });
  private readonly contacts = toSignal(inject(ContactsListService).viewContacts);
  private readonly isAddressBookLoaded = toSignal(this.addressBook.full2022AddressBookReady);

  private readonly findMember = computed(() => {
    const contacts = this.contacts() ?? [];
    const contactsById = new Map(contacts.map((contact) => [contact.userAccountId, contact]));
    return (id: number) => contactsById.get(id) ?? this.addressBook.getContactSync(id);
  });
  /** The members of the family who are waiting. Undefined until the address book is loaded. */
  protected readonly userMessageList = computed(() => {
    const people = waitingFamilyMembers(this.currentUser(), this.findMember());
    return people.length || this.isAddressBookLoaded() ? people : undefined;
  });
  protected readonly isMe = (person: Contact) => person.userAccountId === this.currentUser().userAccountId;
  protected readonly dependants = computed(
    () => this.userMessageList()?.filter((person) => !this.isMe(person)) ?? [],
  );
  protected readonly acceptedChildren = computed(() =>
    acceptedChildren(this.currentUser(), this.findMember()),
  );
  protected readonly isFamilyAccepted = computed(() =>
    isFamilyAccepted(this.currentUser(), this.userMessageList()),
  );
  /** The names of the children whom the club has declined. They are shown when the rest of the family is accepted. */
  protected readonly declinedNames = computed(() => {
    const names = this.dependants().map(({ firstName }) => firstName);
    return new Intl.ListFormat(this.language.locale()).format(names);
  });
  /** True if the club has declined everybody in the family who isn't accepted. */
  protected readonly accessDenied = computed(() => {
    const people = this.userMessageList() ?? [];
    return people.length > 0 && people.every(({ address }) => !!address.waitingData?.declinedById);
  });

  /** The people about whom the family can write to the club. It doesn't read messages about those it has declined. */
  protected readonly undecidedPeople = computed(
    () => this.userMessageList()?.filter(({ address }) => !address.waitingData?.declinedById) ?? [],
  );

  /** Whether somebody in the family has already written to the club, or was declined. */
  protected readonly hasMessageOrRefusal = computed(() => {
    const people = this.userMessageList() ?? [];
    return people.some(({ address }) => {
      const { message, declinedById } = address.waitingData ?? {};
      return !!message || !!declinedById;
    });
  });
  /**
   * The open tab: 0 to write to the club, and 1 for the state of the request. People who have already written see the
   * state first.
   */
  protected readonly currentActive = linkedSignal<boolean, number>({
    source: this.hasMessageOrRefusal,
    computation: (hasMessageOrRefusal, previous) => {
      const hasNewAnswer = hasMessageOrRefusal && !previous?.source;
      if (hasNewAnswer && !this.hasStartedSending) return STATUS_TAB;
      return previous?.value ?? MESSAGE_TAB;
    },
  });
  /** True once the person has begun to send their messages. The tab then only changes when this is done. */
  private hasStartedSending = false;
  protected readonly registrationFormDue = signal(false);
  /** The club whose questions were checked last. */
  private hasCheckedRegOptions = '';
  /** The messages to the club, by `addressId`. They are stored until they are sent, even if the page is reloaded. */
  protected readonly messages = signal(readDraft<Record<number, string>>(draftStorageKeys.requests) ?? {});
  protected readonly canChangeClub = computed(() => this.clubs().length > 1 && !this.justRegistered);
  protected readonly website = computed(() => clubWebsiteUrl(this.currentClub()));

  protected readonly sending = new Task(() => this.send());
  protected readonly refreshing = new Task(() => this.doRefresh());

  constructor() {
    const { regEventBehaviour } = inject(ClubRegisterPreviewService);
    effect(() => storeDraft(draftStorageKeys.requests, this.messages()));
    effect(() => {
      const isStatusOpen = this.currentActive() === STATUS_TAB;
      regEventBehaviour.next('WaitingRoom');
      const { club } = this.currentClub();
      if (isStatusOpen && club) {
        untracked(() => void this.checkOpenQuestions());
      }
    });
    inject(WebsocketService)
      .pushes('acceptedUser')
      .pipe(takeUntilDestroyed(inject(DestroyRef)))
      .subscribe(({ contact }) => {
        if (this.isMe(contact)) {
          void this.refreshing.runLatest();
        }
      });
  }

  protected messageOf({ address }: Contact): string {
    return this.messages()[address.addressId] ?? address.waitingData?.message ?? '';
  }

  protected changeMessage({ address }: Contact, text: string | null | undefined): void {
    this.messages.update((messages) => ({ ...messages, [address.addressId]: text ?? '' }));
  }

  /** Copies the first message to the other members of the family. */
  protected updateTextArea(isChecked: boolean): void {
    const [firstPerson, ...others] = this.undecidedPeople();
    if (!isChecked || !firstPerson) return;

    for (const person of others) {
      this.changeMessage(person, this.messageOf(firstPerson));
    }
  }

  /** Sends the messages. Those that fail stay in their fields, for another attempt. */
  private async send(): Promise<void> {
    this.hasStartedSending = true;
    const people = this.undecidedPeople();
    let areAllSaved = true;
    for (const person of people) {
      const isSaved = await this.saveMessage(person);
      areAllSaved &&= isSaved;
    }
    if (!areAllSaved) {
      void this.toasts.presentToast('clubWaiting.notSent');
      return;
    }

    this.messages.set({});
    this.currentActive.set(STATUS_TAB);
    const peopleById = new Map(
      [...people, ...this.findOwnContact()].map((person) => [person.userAccountId, person]),
    );
    await this.uploadImage([...peopleById.values()], { showSkip: true });
  }

  /** Saves the message of one person if it has changed. Returns false if this fails. */
  private async saveMessage(person: Contact): Promise<boolean> {
    const { address, userAccountId } = person;
    const message = this.messageOf(person).trim();
    const savedMessage = address.waitingData?.message ?? '';
    if (message === savedMessage) return true;

    const savedFields = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { waitingData: { ...address.waitingData, message } } },
    });
    return !!savedFields;
  }

  /** A list with the signed-in person, or an empty one if they aren't in the address book yet. */
  private findOwnContact(): Contact[] {
    const ownContact = this.addressBook.getContactSync(this.currentUser().userAccountId);
    return ownContact ? [ownContact] : [];
  }

  protected async changeOwnImage(): Promise<void> {
    await this.uploadImage(this.findOwnContact(), { showSkip: false });
  }

  private async uploadImage(contactArray: Contact[], { showSkip }: { showSkip: boolean }): Promise<void> {
    if (!contactArray.length) return;
    await this.modals.open(profileImageSlides, { contactArray, showSkip }, { cssClass: 'modal-fullscreen' });
  }

  private async doRefresh(): Promise<void> {
    await this.account.getFreshUserDetails();
    await this.account.setCurrentClubByCode(this.currentClub().club);
    await this.storeAsLastClub();
    const family = [this.currentUser(), ...this.dependants()];
    await this.addressBook.getMissingContactList(family.map(({ userAccountId }) => userAccountId));
  }

  /** Saves this as the person's last club, so that their other devices open it, too. */
  private async storeAsLastClub(): Promise<void> {
    const { dravoVoucherId } = this.currentClub();
    const { address, userAccountId } = this.currentUser();
    if (!address || !dravoVoucherId) return;
    const { addressId, addressBookId } = address;
    await this.addressBook.updateProfileFields({
      addressId,
      addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { lastDravoVoucherId: dravoVoucherId },
    });
  }

  /** Checks once for each club whether the person should answer its questions while they wait. */
  private async checkOpenQuestions(): Promise<void> {
    const club = this.currentClub();
    const user = this.currentUser();
    if (this.hasCheckedRegOptions === club.club) return;

    this.hasCheckedRegOptions = club.club;
    this.registrationFormDue.set(false);
    const hasOpenQuestions = await this.registrationOptions.checkRegistrationRequired(
      user.userAccountId,
      club,
    );
    if (this.currentClub().club !== club.club) return;
    if (hasOpenQuestions === undefined) {
      // The check has failed, so the next visit repeats it.
      this.hasCheckedRegOptions = '';
      return;
    }

    this.registrationFormDue.set(hasOpenQuestions);
    if (!user.address) return;

    const isCompulsory = !!club.registrationSettings?.['registrationCompulsory'];
    const isLate = Date.now() - user.address.createdTimestamp > ANSWERS_DEADLINE_MS;
    const mustAnswer = hasOpenQuestions && this.lacksRequiredAnswers() && (isCompulsory || isLate);
    if (mustAnswer) {
      await this.askForAnswers(isCompulsory);
    } else if (user.address.inactive > 0) {
      await this.registrationOptions.activate(user.userAccountId);
    }
  }

  private lacksRequiredAnswers(): boolean {
    const requirements = this.registrationOptions.regFormRequired.value ?? [];
    const unansweredQuestions = requirements.flatMap(({ reason }) => reason.unanswered);
    return unansweredQuestions.some(({ clubOption }) => clubOption?.required);
  }

  private async askForAnswers(isCompulsory: boolean): Promise<void> {
    const answer = await this.alerts.ask(
      'clubWaiting.answers',
      'clubWaiting.answersText',
      { cancel: '', ok: 'Ok' },
      { backdropDismiss: !isCompulsory },
    );
    if (answer) {
      await this.openRegistrationForm();
    }
  }

  protected async openRegistrationForm(): Promise<void> {
    await this.registrationOptions.membershipInfoStart(true, this.currentClub());
  }

  protected async changeClub(): Promise<void> {
    await this.modals.open(changeClub, {});
  }

  protected openWebsite(address: string): void {
    this.generalUtils.openTab(address);
  }

  protected async openClub(): Promise<void> {
    await this.navigation.navigateRoot('/app/dashboard');
  }

  protected async logout(): Promise<void> {
    await this.logOut.logout();
  }
}
