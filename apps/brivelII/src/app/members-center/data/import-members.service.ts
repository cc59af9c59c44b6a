import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { Sheet } from '@app/shared/data/files/spreadsheets.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { Contact } from '@common/wire/contacts';
import { contactsImport, importFile, memberMatching } from '../members-center.screens';
import type { PlayCricketPlayer } from './member-matching';
import { PlayCricketPlayersService } from './play-cricket-players.service';

/** Imports a spreadsheet: it asks for the file and the sheet, and opens the page for its rows. */
@Service()
export class ImportMembersService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);
  private readonly playCricket = inject(PlayCricketPlayersService);
  private readonly toasts = inject(ToastService);

  /** Returns true if members were added. */
  async importContacts(): Promise<boolean> {
    const sheet = await this.chooseSheet('newMembers');
    if (!sheet) return false;

    const result = await this.modals.open(
      contactsImport,
      {
        data: sheet.rows,
        nameRef: sheet.name,
        currentClub: this.clubs.getCurrentClub(),
        currentUser: this.account.getCurrentUser(),
      },
      { cssClass: 'modal-fullscreen', backdropDismiss: false },
    );
    if (result === 'otherFile') return this.importContacts();
    return result === 'complete';
  }

  /** Assigns membership numbers from a spreadsheet. Returns true if any number has changed. */
  async importMembershipNumbers(members: readonly Contact[]): Promise<boolean> {
    const sheet = await this.chooseSheet('membershipNumbers');
    if (!sheet) return false;
    return this.openMatchingPage({ members, playerData: sheet.rows, forMemNum: true });
  }

  /** Assigns the ids of the club's players on Play-Cricket to its members. Returns true if any id has changed. */
  async importPlayCricketIds(members: readonly Contact[]): Promise<boolean> {
    const players = await this.playCricket.askAndLoadPlayers();
    if (!players) return false;
    return this.openMatchingPage({ members, playerData: players, forMemNum: false });
  }

  /** Opens the page that assigns numbers to members. Returns true if any number has changed. */
  private async openMatchingPage(numbers: {
    members: readonly Contact[];
    playerData: string[][] | PlayCricketPlayer[];
    /** True for membership numbers, and false for ids on Play-Cricket. */
    forMemNum: boolean;
  }): Promise<boolean> {
    const contactLabels = await firstDefinedValue(this.labels.currentContactLabels);
    const inputs = { ...numbers, currentClub: this.clubs.getCurrentClub(), contactLabels };
    const hasChanged = await this.modals.open(memberMatching, inputs, { cssClass: 'modal-wide' });
    return !!hasChanged;
  }

  /** Asks for a file. If it contains several sheets, it also asks for one of these. */
  private async chooseSheet(content: 'newMembers' | 'membershipNumbers'): Promise<Sheet | undefined> {
    const inputs = { memNumbers: content === 'membershipNumbers' };
    const sheets = (await this.modals.open(importFile, inputs, { cssClass: 'importStep1' })) ?? [];
    if (sheets.length < 2) return sheets[0];

    const alert = await this.alerts.create({
      header: 'importFile.sheets',
      message: 'importFile.sheetsText',
      inputs: sheets.map(({ name }, index) => ({ type: 'radio', label: name, value: index })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'contactsImport.continue', role: 'ok' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    if (role !== 'ok') return undefined;

    const selectedIndex = data?.values ?? -1;
    const sheet = sheets[selectedIndex];
    if (!sheet) {
      void this.toasts.presentToast('importFile.cancelled', 'importFile.noSheet');
    }
    return sheet;
  }
}
