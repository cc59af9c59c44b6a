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

/** Adds children and guardians to a family that the club knows, on the page where people join. */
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

  /** Offers a child for the signed-in person, and a guardian for whoever is in somebody's care. */
  async showOptions(contact: Member, club: OpenClub, user: CurrentUser): Promise<void> {
    const isOwn = contact.userAccountId === user.userAccountId;
    const cares = isOwn && isAdult(ageOf(contact.dob));
    // The address book may still be on its way.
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

  /** Asks somebody under 18 whom nobody in the club answers for. Who turns back has a week to find somebody. */
  async guardianCheck(user: CurrentUser, club: OpenClub): Promise<void> {
    if (isWaiting(user)) return;

    const later = `guardianLater${club.addressBookId}`;
    const turnedBack = await firstDefinedValue(this.userActions.hasAction(later));
    if (turnedBack && turnedBack.latestDate > Date.now() - WEEK) return;

    const add = 'createProfilePage.addGuardian';
    // This comes with the first page, maybe before its words.
    await this.language.loadAllTexts();
    const text = (key: string) => this.language.text(`addRelative.${key}`, { name: user.firstName });
    // A parent may be reading it.
    if (await this.alerts.confirm(text('needed'), text('neededText'), add)) {
      await this.start(club, { ...user, dependants: {} });
    } else {
      this.userActions.record(later);
    }
  }

  /** The app learns of the family as it is now, and the club since when somebody waits. */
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
      // They are in the family all the same, and here with the next sync.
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

  /** A child, for the team whose link a member followed. */
  async addToTeam({ dravoVoucher, contactLabel }: TeamRegistrationData): Promise<void> {
    await this.start(dravoVoucher, undefined, contactLabel, '/app/dashboard');
  }

  /** With a child it adds a guardian, without one a child of the signed-in person. */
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

  /** Without a number or address: the account stays as it is. */
  private personOf({ userAccountId, firstName, lastName, dob }: Member): RegistrationPerson {
    const names = { firstName, lastName, fullName: fullName({ firstName, lastName }) };
    return { ...this.register.newPerson(), ...names, userAccountId, dateOfBirth: dob ?? '' };
  }
}
