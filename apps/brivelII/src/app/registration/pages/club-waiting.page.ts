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
import { LogOutService } from '@app/session/data/log-out.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { clubWebsite } from '@app/website/data/site-links';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubRegisterPreviewService } from '../data/club-register-preview.service';
import { ClubRegisterService } from '../data/club-register.service';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';
import { childrenInClub, isFamilyIn, waitingPeople } from '../data/waiting-people';
import { profileImageSlides } from '../registration.screens';

const WEEK = 7 * DAY_MS;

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
  private readonly ros = inject(ClubRegistrationOptionsService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly justRegistered = !inject(ClubRegisterService).showChangeClub;

  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  private readonly clubs = toSignal(this.account.clubService.clubsSubscriber, { initialValue: [] });
  private readonly contacts = toSignal(inject(ContactsListService).viewContacts);
  private readonly complete = toSignal(this.addressBook.full2022AddressBookReady);

  private readonly find = computed(() => {
    const byId = new Map(this.contacts()?.map((contact) => [contact.userAccountId, contact]));
    return (id: number) => byId.get(id) ?? this.addressBook.getContactSync(id);
  });
  /** The members of the family who are waiting. Undefined until the address book is loaded. */
  protected readonly userMessageList = computed(() => {
    const people = waitingPeople(this.currentUser(), this.find());
    return people.length || this.complete() ? people : undefined;
  });
  protected readonly isMe = (person: Contact) => person.userAccountId === this.currentUser().userAccountId;
  protected readonly dependants = computed(
    () => this.userMessageList()?.filter((person) => !this.isMe(person)) ?? [],
  );
  protected readonly letIn = computed(() => childrenInClub(this.currentUser(), this.find()));
  protected readonly accepted = computed(() => isFamilyIn(this.currentUser(), this.userMessageList()));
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

  protected readonly isWritten = computed(() =>
    (this.userMessageList() ?? []).some(
      ({ address: { waitingData } }) => !!waitingData?.message || !!waitingData?.declinedById,
    ),
  );
  /**
   * The open tab: 0 to write to the club, and 1 for the state of the request. People who have already written see the
   * second one first.
   */
  protected readonly currentActive = linkedSignal<boolean, number>({
    source: this.isWritten,
    computation: (isWritten, before) =>
      isWritten && !before?.source && !this.hasBegun ? 1 : (before?.value ?? 0),
  });
  /** True once the person has begun to send their messages. The tab then only changes when this is done. */
  private hasBegun = false;
  protected readonly registrationFormDue = signal(false);
  private hasCheckedRegOptions = '';
  /** The messages to the club, by `addressId`. They are stored until they are sent, even if the page is reloaded. */
  protected readonly messages = signal(
    JSON.parse(sessionStorage.getItem(draftStorageKeys.requests) ?? '{}') as Record<number, string>,
  );
  protected readonly changesClub = computed(() => this.clubs().length > 1 && !this.justRegistered);
  protected readonly website = computed(() => clubWebsite(this.currentClub()));

  protected readonly sending = new Task(() => this.send());
  protected readonly refreshing = new Task(() => this.doRefresh());

  constructor() {
    const { regEventBehaviour } = inject(ClubRegisterPreviewService);
    effect(() => sessionStorage.setItem(draftStorageKeys.requests, JSON.stringify(this.messages())));
    effect(() => {
      const isStatus = this.currentActive() === 1;
      regEventBehaviour.next('WaitingRoom');
      const { club } = this.currentClub();
      if (isStatus && club) {
        untracked(() => void this.checkForm());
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

  protected write({ address }: Contact, text: string | null | undefined): void {
    this.messages.update((messages) => ({ ...messages, [address.addressId]: text ?? '' }));
  }

  /** Copies the first message to the other members of the family. */
  protected updateTextArea(checked: boolean): void {
    const [first, ...others] = this.userMessageList() ?? [];
    if (checked && first) {
      for (const person of others) {
        this.write(person, this.messageOf(first));
      }
    }
  }

  /** Sends the messages. Those that fail stay in their fields, for another attempt. */
  private async send(): Promise<void> {
    this.hasBegun = true;
    const people = this.userMessageList() ?? [];
    let failed = false;
    for (const person of people) {
      const { address, userAccountId } = person;
      const message = this.messageOf(person).trim();
      if (message === (address.waitingData?.message ?? '')) continue;
      const saved = await this.addressBook.updateProfileFields({
        addressId: address.addressId,
        addressBookId: address.addressBookId,
        targetUserAccountId: userAccountId,
        updateFields: { address: { waitingData: { ...address.waitingData, message } } },
      });
      if (!saved) {
        failed = true;
      }
    }
    if (failed) {
      void this.toasts.presentToast('clubWaiting.notSent');
      return;
    }

    this.messages.set({});
    this.currentActive.set(1);
    const everybody = new Map([...people, ...this.own()].map((person) => [person.userAccountId, person]));
    await this.uploadImage([...everybody.values()], true);
  }

  private own(): Contact[] {
    return [this.addressBook.getContactSync(this.currentUser().userAccountId) ?? []].flat();
  }

  protected async myImage(): Promise<void> {
    await this.uploadImage(this.own(), false);
  }

  private async uploadImage(contactArray: Contact[], showSkip: boolean): Promise<void> {
    if (!contactArray.length) return;
    await this.modals.open(profileImageSlides, { contactArray, showSkip }, { cssClass: 'modal-fullscreen' });
  }

  private async doRefresh(): Promise<void> {
    await this.account.getFreshUserDetails();
    await this.account.setCurrentClubByCode(this.currentClub().club);
    await this.rememberClub();
    const family = [this.currentUser(), ...this.dependants()];
    await this.addressBook.getMissingContactList(family.map(({ userAccountId }) => userAccountId));
  }

  /** Saves this as the person's last club, so that their other devices open it, too. */
  private async rememberClub(): Promise<void> {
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
  private async checkForm(): Promise<void> {
    const [club, user] = [this.currentClub(), this.currentUser()];
    if (this.hasCheckedRegOptions === club.club) return;

    this.hasCheckedRegOptions = club.club;
    this.registrationFormDue.set(false);
    const isDue = await this.ros.checkRegistrationRequired(user.userAccountId, club);
    if (this.currentClub().club !== club.club) return;
    if (isDue === undefined) {
      // The check has failed, so the next visit repeats it.
      this.hasCheckedRegOptions = '';
      return;
    }

    this.registrationFormDue.set(isDue);
    const { address } = user;
    if (!address) return;

    const isCompulsory = !!club.registrationSettings?.['registrationCompulsory'];
    const isLate = Date.now() - address.createdTimestamp > WEEK;
    const lacks = this.ros.regFormRequired.value?.some(({ reason }) =>
      reason.unanswered.some(({ clubOption }) => clubOption?.required),
    );
    if (isDue && lacks && (isCompulsory || isLate)) {
      await this.askForAnswers(isCompulsory);
    } else if (address.inactive > 0) {
      await this.ros.activate(user.userAccountId);
    }
  }

  private async askForAnswers(isCompulsory: boolean): Promise<void> {
    const goesOn = await this.alerts.ask(
      'clubWaiting.answers',
      'clubWaiting.answersText',
      { cancel: '', ok: 'Ok' },
      { backdropDismiss: !isCompulsory },
    );
    if (goesOn) {
      await this.openRegistrationForm();
    }
  }

  protected async openRegistrationForm(): Promise<void> {
    await this.ros.membershipInfoStart(true, this.currentClub());
  }

  protected async changeClub(): Promise<void> {
    await this.modals.open(changeClub, {});
  }

  protected openWebsite(address: string): void {
    this.generalUtils.openTab(address);
  }

  protected async enter(): Promise<void> {
    await this.navigation.navigateRoot('/app/dashboard');
  }

  protected async logout(): Promise<void> {
    await this.logOut.logout();
  }
}
