import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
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

const WEEK = 7 * DAY_MS;

type Member = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName' | 'dob' | 'dependants'>;

/** Adds children and guardians to a family in the club. It opens the same page on which new members register. */
@Injectable({ providedIn: 'root' })
export class AddRelativeService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly entrance = inject(ClubEntranceService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modalController = inject(ModalController);
  private readonly navigation = inject(NavController);
  private readonly register = inject(ClubRegisterService);
  private readonly router = inject(Router);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  /** Offers to add a child for the signed-in person, or a guardian for a child. */
  async showOptions(contact: Member, club: OpenClub, user: CurrentUser): Promise<void> {
    const isOwn = contact.userAccountId === user.userAccountId;
    const cares = isOwn && isAdult(ageOf(contact.dob));
    // The children may not be in the address book yet.
    const found = dependantIdsOf(contact, club.addressBookId).map(
      async (id) => this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id)),
    );
    const children = (await Promise.all(found)).flat().filter((child) => !isDeletedMember(child));
    const text = (key: string, name = '') => this.language.text(`addRelative.${key}`, { name });
    const options: Choice<{ child?: Member }>[] = [
      ...(cares ? [{ label: text('child'), value: {} }] : []),
      ...(cares ? children : [contact]).map((child) => ({
        label: text('guardianFor', child.firstName),
        value: { child },
      })),
    ];
    if (options.length === 1) return this.start(club, options[0]?.value.child);

    const chosen = await this.sheets.choose(text('header'), options);
    if (chosen) {
      await this.start(club, chosen.child);
    }
  }

  /** Asks members under 18 without a guardian to add one. If they decline, they are asked again after a week. */
  async guardianCheck(user: CurrentUser, club: OpenClub): Promise<void> {
    if (isWaiting(user)) return;

    const later = `guardianLater${club.addressBookId}`;
    const turnedBack = await firstDefinedValue(this.userActions.hasAction(later));
    if (turnedBack && turnedBack.latestDate > Date.now() - WEEK) return;

    const add = 'createProfilePage.addGuardian';
    // This can appear right after the start, before the texts are loaded.
    await this.language.loadAllTexts();
    const text = (key: string) => this.language.text(`addRelative.${key}`, { name: user.firstName });
    // The text contains the member's name, because a parent may be reading it.
    if (await this.alerts.confirm(text('needed'), text('neededText'), add)) {
      await this.start(club, { ...user, dependants: {} });
    } else {
      this.userActions.record(later);
    }
  }

  /** Updates the family in the app. If the new members have to wait, it also stores since when they do. */
  async added({ guardians, players }: RegistrationSaveResult, club: OpenClub): Promise<void> {
    const ids = [...guardians, ...players].map(({ userAccountId }) => userAccountId);
    const waiting = players.filter((player) => player.waiting);
    try {
      await this.account.getFreshUserDetails();
      await this.addressBook.getMissingContactList([
        ...new Set([...ids, this.account.getCurrentUser().userAccountId]),
      ]);
      if (waiting.length) {
        await this.setWaitingRoom(waiting, club);
      }
    } catch (error) {
      // The new members are saved anyway, and appear with the next sync.
      if (!(error instanceof RequestError)) throw error;
    }
    if (waiting.length) return;
    if (players.some(({ asked }) => asked)) {
      await this.toasts.presentToastWithOptions('clubRegComplete.asked', 'addRelative.done');
    } else {
      await this.toasts.presentToast('addRelative.done');
    }
  }

  private async setWaitingRoom(
    players: RegistrationSaveResult['players'],
    { dravoVoucherId }: OpenClub,
  ): Promise<void> {
    const change = async (
      { userAccountId, address }: Pick<CurrentUser, 'userAccountId' | 'address'>,
      updateFields: ProfileFieldsUpdate['updateFields'],
    ) => {
      if (!address) return;
      const { addressId, addressBookId } = address;
      const targetUserAccountId = userAccountId;
      await this.addressBook.updateProfileFields({
        addressId,
        addressBookId,
        targetUserAccountId,
        updateFields,
      });
    };
    for (const { userAccountId } of players) {
      const [player] = await this.addressBook.getMissingContact(userAccountId);
      const waitingData = { ...player?.address.waitingData, registered: Date.now() };
      if (player) {
        await change(player, { address: { waitingData } });
      }
    }
    await change(this.account.getCurrentUser(), { lastDravoVoucherId: dravoVoucherId });
  }

  /** Adds a child to the team whose link the signed-in person has followed. */
  async addToTeam({ dravoVoucher, contactLabel }: TeamRegistrationData): Promise<void> {
    await this.start(dravoVoucher, undefined, contactLabel, '/app/dashboard');
  }

  /**
   * Opens the registration. It adds a guardian for the given child, or without one, a child of the signed-in person.
   */
  private async start(
    { club }: Pick<OpenClub, 'club'>,
    child?: Member,
    group?: TeamRegistrationData['contactLabel'],
    fromPath = this.router.url,
  ): Promise<void> {
    if (!(await this.loader.withLoader(() => this.entrance.loadClub(club)))) {
      return this.toasts.presentToast('signUp.noAnswer');
    }

    for (let top = await this.modalController.getTop(); top; top = await this.modalController.getTop()) {
      if (!(await top.dismiss())) return;
    }
    this.register.regGroup = group && { ...group, club, depthIndex: 0 };
    this.register.initRegObj('other');
    this.register.extendRegObject({
      fromPath,
      addRelative: true,
      addUser: !!child,
      players: child ? [this.personOf(child)] : [],
    });
    await this.navigation.navigateForward(['/club/register', club, 'profile']);
  }

  /** Contains no phone number or email address, so that the account isn't changed. */
  private personOf({ userAccountId, firstName, lastName, dob }: Member): RegistrationPerson {
    const names = { firstName, lastName, fullName: fullName({ firstName, lastName }) };
    return { ...this.register.newPerson(), ...names, userAccountId, dateOfBirth: dob ?? '' };
  }
}
