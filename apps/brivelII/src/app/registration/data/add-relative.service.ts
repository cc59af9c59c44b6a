import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import type { Choice } from '@app/platform/data/alerts.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { firstDefinedValue } from '@common/loadable';
import { ageOf, dependantIdsOf, fullName, isAdult, isDeletedMember, isWaiting } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact, ProfileFieldsUpdate } from '@common/wire/contacts';
import type {
  OpenClub,
  RegistrationPerson,
  RegistrationSaveResult,
  TeamRegistrationData,
} from '@common/wire/registration';
import type { CurrentUser } from '@common/wire/session';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { ClubEntranceService } from './club-entrance.service';
import { ClubRegisterService } from './club-register.service';

const GUARDIAN_REMINDER_INTERVAL_MS = 7 * DAY_MS;
const TEAM_TOAST_MS = 8000;

interface RegistrationOptions {
  /** The child who gets a guardian. Without it, a child of the signed-in person is added. */
  child?: Member;
  team?: TeamRegistrationData['contactLabel'];
  fromPath?: string;
}

/** The name under which the app stores when somebody was last asked for a guardian, and doesn't want to add one now. */
const guardianLaterAction = ({ addressBookId }: OpenClub) => `guardianLater${addressBookId}`;

type Member = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName' | 'dob' | 'dependants'>;

/** Adds children and guardians to a family in the club. It opens the same page on which new members register. */
@Service()
export class AddRelativeService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modalController = inject(ModalController);
  private readonly navigation = inject(NavController);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  /** Offers to add a child for the signed-in person, or a guardian for a child. */
  async showOptions(contact: Member, club: OpenClub, user: CurrentUser): Promise<void> {
    const isOwnProfile = contact.userAccountId === user.userAccountId;
    const canAddChild = isOwnProfile && isAdult(ageOf(contact.dob));
    const children = await this.loadChildren(contact, club);
    const text = (key: string, name = '') => this.language.text(`addRelative.${key}`, { name });

    const membersForGuardian = canAddChild ? children : [contact];
    const options: Choice<{ child?: Member }>[] = membersForGuardian.map((child) => ({
      label: text('guardianFor', child.firstName),
      value: { child },
    }));
    if (canAddChild) {
      options.unshift({ label: text('child'), value: {} });
    }
    const onlyOption = options.length === 1 ? options[0] : undefined;
    const choice = onlyOption ? onlyOption.value : await this.sheets.choose(text('header'), options);
    if (choice) {
      await this.openRegistration(club, { child: choice.child });
    }
  }

  /** Loads the member's children, who may not be in the address book yet. */
  private async loadChildren(member: Member, club: OpenClub): Promise<Contact[]> {
    const loadChild = async (id: number) =>
      this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id));
    const childIds = dependantIdsOf(member, club.addressBookId);
    const children = await Promise.all(childIds.map(loadChild));
    return children.flat().filter((child) => !isDeletedMember(child));
  }

  /** Asks members under 18 without a guardian to add one. If they decline, they are asked again after a week. */
  async guardianCheck(user: CurrentUser, club: OpenClub): Promise<void> {
    if (isWaiting(user)) return;

    const laterAction = guardianLaterAction(club);
    const lastPostponed = await firstDefinedValue(this.userActions.hasAction(laterAction));
    if (lastPostponed && lastPostponed.latestDate > Date.now() - GUARDIAN_REMINDER_INTERVAL_MS) return;

    // This can appear right after the start, before the texts are loaded.
    await this.language.loadAllTexts();
    // The text contains the member's name, because a parent may be reading it.
    const text = (key: string) => this.language.text(`addRelative.${key}`, { name: user.firstName });
    const addButton = 'createProfilePage.addGuardian';
    const wantsToAdd = await this.alerts.confirm(text('needed'), text('neededText'), addButton);
    if (wantsToAdd) {
      await this.openRegistration(club, { child: { ...user, dependants: {} } });
    } else {
      this.userActions.record(laterAction);
    }
  }

  /**
   * Loads the family again after somebody was added. If the club has to accept the new members first, this also stores
   * since when they have been waiting.
   */
  async updateFamily(registration: RegistrationSaveResult, club: OpenClub): Promise<void> {
    const { guardians, players } = registration;
    const newMemberIds = [...guardians, ...players].map(({ userAccountId }) => userAccountId);
    const waitingPlayers = players.filter((player) => player.waiting);
    try {
      await this.account.getFreshUserDetails();
      const userId = this.account.getCurrentUser().userAccountId;
      await this.addressBook.getMissingContactList([...new Set([...newMemberIds, userId])]);
      if (waitingPlayers.length) {
        await this.storeWaitingSince(waitingPlayers, club);
      }
    } catch (error) {
      // The new members are saved anyway, and appear with the next sync.
      if (!(error instanceof RequestError)) throw error;
    }
    if (waitingPlayers.length) return;

    const isPlaceRequested = players.some(({ asked }) => asked);
    const mustGuardianWait = guardians.some(({ waiting }) => waiting);
    if (mustGuardianWait) {
      // Until the club accepts the guardian, the child would be asked for one at each start.
      this.userActions.record(guardianLaterAction(club));
      await this.toasts.presentToastWithOptions('addRelative.guardianWaits', 'addRelative.done');
    } else if (isPlaceRequested) {
      await this.toasts.presentToastWithOptions('clubRegComplete.asked', 'addRelative.done');
    } else if (await this.hasNewPlayerWithoutTeam(players)) {
      // On a wide screen, the message covers the buttons of the next dialog, so it closes by itself.
      const header = 'addRelative.done';
      await this.toasts.presentTimedToast('addRelative.needsTeam', { duration: TEAM_TOAST_MS, header });
    } else {
      await this.toasts.presentToast('addRelative.done');
    }
  }

  /** Whether the registration has added a player for whom the club still has to choose a team. */
  private async hasNewPlayerWithoutTeam(players: RegistrationSaveResult['players']): Promise<boolean> {
    const newPlayers = players.filter(({ contactAccount }) => !contactAccount);
    for (const { userAccountId } of newPlayers) {
      const [member] = await this.addressBook.getMissingContact(userAccountId);
      if (member && (await this.labels.isPlayerWithoutTeam(member))) return true;
    }
    return false;
  }

  private async storeWaitingSince(
    players: RegistrationSaveResult['players'],
    { dravoVoucherId }: OpenClub,
  ): Promise<void> {
    for (const { userAccountId } of players) {
      const [player] = await this.addressBook.getMissingContact(userAccountId);
      if (player) {
        const waitingData = { ...player.address.waitingData, registered: Date.now() };
        await this.updateProfile(player, { address: { waitingData } });
      }
    }
    await this.updateProfile(this.account.getCurrentUser(), { lastDravoVoucherId: dravoVoucherId });
  }

  private async updateProfile(
    { userAccountId, address }: Pick<CurrentUser, 'userAccountId' | 'address'>,
    updateFields: ProfileFieldsUpdate['updateFields'],
  ): Promise<void> {
    if (!address) return;

    await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields,
    });
  }

  /** Adds a child to the team whose link the signed-in person has followed. */
  async addChildToTeam({ dravoVoucher, contactLabel }: TeamRegistrationData): Promise<void> {
    await this.openRegistration(dravoVoucher, { team: contactLabel, fromPath: '/app/dashboard' });
  }

  /** Opens the registration to add a guardian or a child. */
  private async openRegistration(
    { club }: Pick<OpenClub, 'club'>,
    { child, team, fromPath = this.router.url }: RegistrationOptions,
  ): Promise<void> {
    const loadedClub = await this.loader.withLoader(() => this.entrance.loadClub(club));
    if (!loadedClub) {
      await this.toasts.presentToast('signUp.noAnswer');
      return;
    }

    const areModalsClosed = await this.closeAllModals();
    if (!areModalsClosed) return;

    this.clubRegister.regGroup = team && { ...team, club, depthIndex: 0 };
    this.clubRegister.initRegObj('other');
    this.clubRegister.extendRegObject({
      fromPath,
      addRelative: true,
      addUser: !!child,
      players: child ? [this.toRegistrationPerson(child)] : [],
    });
    await this.navigation.navigateForward(['/club/register', club, 'profile']);
  }

  /** Returns false if a modal stays open, for example because it has unsaved changes. */
  private async closeAllModals(): Promise<boolean> {
    let modal = await this.modalController.getTop();
    while (modal) {
      const isClosed = await modal.dismiss();
      if (!isClosed) return false;

      modal = await this.modalController.getTop();
    }
    return true;
  }

  /** Leaves out the phone number and email address, so that the registration doesn't change the member's account. */
  private toRegistrationPerson({ userAccountId, firstName, lastName, dob }: Member): RegistrationPerson {
    return {
      ...this.clubRegister.newPerson(),
      userAccountId,
      firstName,
      lastName,
      fullName: fullName({ firstName, lastName }),
      dateOfBirth: dob ?? '',
    };
  }
}
