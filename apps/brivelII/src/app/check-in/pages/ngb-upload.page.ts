import { Component, computed, inject, input, type OnDestroy, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { SpreadsheetsService, spreadsheetTypes } from '@app/shared/data/files/spreadsheets.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { fullName, isDeletedMember, isLive } from '@common/members';
import type { BrivelSettings, Contact } from '@common/wire/contacts';
import type { TextareaCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, map, merge, timer } from 'rxjs';
import { namesOf, type NamesRow, sortByAttentionFirst, withPanels } from '../data/registration-list';

/** The members of a large club take some time to load. */
const PATIENCE = 40_000;
const BLOCK = 80;

/** Marks the members who are on a governing body's list for the season. Closes with true if any were changed. */
@Component({
  selector: 'app-ngb-upload',
  imports: [ionic, ModalHeadComponent, DndDirective, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './ngb-upload.page.html',
  styleUrl: './ngb-upload.page.css',
})
export class NgbUploadComponent extends ModalScreen<boolean> implements OnDestroy {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly centre = inject(PaymentCenterService);
  private readonly camera = inject(CameraService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly progress = inject(ProgressService);
  private readonly spreadsheets = inject(SpreadsheetsService);
  private readonly toasts = inject(ToastService);

  /** Whether the list isn't from England Hockey, but from another governing body. */
  readonly notEH = input(false);

  protected readonly currentSegment = signal<'upload' | 'paste'>('upload');
  /** Says what is being done until the search for the names is finished. */
  private readonly progressText = signal('');
  protected readonly namesList = signal<NamesRow[]>([]);
  private readonly refused = signal<string[]>([]);
  protected readonly limit = signal(BLOCK);
  private readonly abMembers = toSignal(this.addressBook.viewAddressBook);
  private listToUpdate: number[] = [];
  private didUpdate = false;

  private readonly matched = computed(() => this.namesList().filter(({ match }) => match));
  private readonly toVerify = computed(() =>
    this.matched().filter(({ ehParticipation }) => !ehParticipation),
  );
  private readonly unmatched = computed(() => this.namesList().filter(({ match }) => match === false));
  protected readonly isDone = computed(() => this.namesList().some(({ match }) => match !== undefined));
  /** May contain markup. */
  protected readonly status = computed(() => {
    if (!this.isDone()) return this.progressText();
    const counts = {
      names: this.namesList().length,
      matched: this.matched().length,
      fresh: this.toVerify().length,
    };
    return this.text('summary', counts);
  });
  protected readonly failures = computed(() => this.refused().join(', '));
  protected readonly actions = computed(() => {
    const [fresh, matched, unmatched] = [this.toVerify(), this.matched(), this.unmatched()].map(
      ({ length }) => length,
    );
    return {
      update: fresh && this.text('update', { count: fresh }),
      match:
        !fresh && matched && this.text(this.notEH() ? 'matchNumbers' : 'matchPanels', { count: matched }),
      download: unmatched && this.text('unmatched', { count: unmatched }),
    };
  });

  protected readonly loadCSVFile = new Task(async (file: File | undefined) => {
    if (!file) return;
    this.progressText.set(this.text('finding'));
    const [sheet] = (await this.spreadsheets.readSheets(file)) ?? [];
    if (!sheet) return this.progressText.set('');
    await this.validateNames(sheet.rows);
  });

  protected readonly update = new Task(async (onlyNew: boolean) => {
    const rows = onlyNew ? this.toVerify() : this.matched();
    await this.saving(
      rows.flatMap(({ member, panels, memNum }) => (member ? [{ member, panels, memNum }] : [])),
      false,
    );
  });

  ngOnDestroy(): void {
    if (this.didUpdate) {
      this.centre.clearMembers();
    }
  }

  protected override resultOnDismiss(): boolean {
    return this.didUpdate;
  }

  protected async choose(): Promise<void> {
    const [file] = await this.camera.chooseFiles({ accept: spreadsheetTypes });
    await this.loadCSVFile.run(file);
  }

  protected segmentChanged(value: unknown): void {
    this.currentSegment.set(value === 'paste' ? 'paste' : 'upload');
  }

  /** Reads names that are pasted from a spreadsheet. Typed text is ignored. */
  protected async onInput({ detail }: TextareaCustomEvent): Promise<void> {
    if ((detail.event as InputEvent | undefined)?.inputType !== 'insertFromPaste') return;
    const rows = (detail.value ?? '')
      .split('\n')
      .map((line) =>
        line
          .split('\t')
          .slice(0, 2)
          .map((cell) => cell.trim()),
      )
      .filter(([first, last]) => first && !(first === 'First Name' && last === 'Last Name'));
    if (rows.length) {
      await this.validateNames([['First Name', 'Last Name'], ...rows]);
    }
  }

  protected async instructions(event: Event): Promise<void> {
    await this.moreInfo.moreInfo(event, {
      heading: this.text('how.heading'),
      message: this.text('how.message'),
    });
  }

  protected async download(): Promise<void> {
    const columns = ['first', 'last', 'teams'].map((column) => this.text(`columns.${column}`));
    const rows = this.unmatched().map(({ first, last, teams }) => [first, last, teams]);
    await this.downloads.makeCVS(columns, rows, 'notMatched');
  }

  /** Removes all marks before a new season. */
  protected async clearValues(): Promise<void> {
    const body = this.notEH() ? 'NGB' : 'EH';
    const explained = markup`<p>${this.text('clear.text', { body })}</p><p>${this.text('clear.final')}</p>`;
    const yes = this.text('clear.yes');
    if (!(await this.alerts.confirm(this.text('clear.title'), explained, yes))) return;

    const found = await this.loader.withLoader(() => this.allMembers(), PATIENCE, { message: 'loading' });
    if (!found) return this.toasts.presentToast('manageClub.ngb.noMembers');

    const members = found.filter((member) => this.mayMark(member));
    const title = this.text('clear.again', { count: members.length });
    const final = markup`<p>${this.text('clear.final')}</p>`;
    if (!(await this.alerts.confirm(title, final, yes))) return;
    await this.saving(
      members.map((member) => ({ member, panels: '', memNum: '' })),
      true,
    );
  }

  /** Searches for the people of a list among the club's members. */
  private async validateNames(rows: readonly string[][]): Promise<void> {
    this.refused.set([]);
    this.progressText.set(this.text('found', { count: rows.length }));
    const members = await this.allMembers();
    if (!members) {
      this.progressText.set('');
      return this.toasts.presentToast('manageClub.ngb.noMembers');
    }

    this.limit.set(BLOCK);
    this.namesList.set(namesOf(rows, members, (member) => this.isMarked(member)));
    if (this.namesList().length) return;

    this.progressText.set('');
    await this.toasts.presentToast('manageClub.ngb.noNames');
  }

  /** Whether the person may mark this member. Managers of a section can only mark its members. */
  private mayMark({ addressLabels }: Contact): boolean {
    const me = this.account.getCurrentUser();
    const ids = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
    return this.labels.isContactLabelManager(me.addressLabels, ids, me);
  }

  private isMarked({ brivelSettings }: Contact): boolean {
    return !!(this.notEH() ? brivelSettings?.ngbRegistration : brivelSettings?.ehParticipation);
  }

  private allMembers(): Promise<Contact[] | undefined> {
    const known = this.centre.getMembers().pipe(
      filter((members) => members !== undefined),
      // Leave out former members: they can't be marked, and may have the same name as a current member.
      map((members) => members.filter((member) => !isDeletedMember(member))),
    );
    return firstValueFrom(merge(known, timer(PATIENCE).pipe(map(() => undefined))));
  }

  /** Saves the members one after another. Those whom the server refuses are listed, and stay as they were. */
  private async saving(
    people: readonly Pick<Required<NamesRow>, 'member' | 'panels' | 'memNum'>[],
    isClearing: boolean,
  ): Promise<void> {
    if (!people.length) return;

    this.didUpdate = true;
    this.listToUpdate = [];
    this.refused.set([]);
    await this.progress.runWithProgress(
      'manageClub.ngb.saving',
      people,
      async ({ member, panels, memNum }) => {
        const saved = await this.saveOne(member, { panels, memNum }, isClearing);
        if (!saved) return this.refused.update((names) => [...names, fullName(member)]);
        const { userAccountId } = member;
        if (this.abMembers()?.some((one) => one.userAccountId === userAccountId)) {
          this.listToUpdate.push(userAccountId);
        }
        this.namesList.update((names) =>
          names.map((row) =>
            row.member?.userAccountId === userAccountId ? { ...row, ehParticipation: !isClearing } : row,
          ),
        );
      },
    );
    await this.addressBook.getMissingContactList(this.listToUpdate);
    this.namesList.update(sortByAttentionFirst);
    if (isClearing && !this.refused().length) {
      void this.toasts.presentToast('manageClub.ngb.cleared');
    }
  }

  /** Loads the member again and changes only the marks, because the member may have changed their own settings. */
  private async saveOne(
    known: Contact,
    { panels, memNum }: Pick<NamesRow, 'panels' | 'memNum'>,
    isClearing: boolean,
  ): Promise<boolean> {
    const [member] = await this.addressBook.getMissingContact(known.userAccountId, true);
    if (!member) return false;

    const marks: BrivelSettings = this.notEH()
      ? {
          ngbRegistration: !isClearing,
          // A list without numbers must not delete the existing ones.
          ...((memNum || isClearing) && { ngbMembershipId: memNum || null }),
        }
      : { ehParticipation: !isClearing };
    const brivelSettings = { ...member.brivelSettings, ...marks };
    const { addressId, addressBookId, notes = '' } = member.address;
    const changed = isClearing || (!this.notEH() && panels) ? withPanels(notes, panels) : notes;
    const saved = await this.addressBook.updateProfileFields({
      addressId,
      addressBookId,
      targetUserAccountId: member.userAccountId,
      updateFields: { brivelSettings, ...(changed !== notes && { address: { notes: changed } }) },
    });
    const me = this.account.getCurrentUser();
    if (saved && Number(me.userAccountId) === Number(member.userAccountId)) {
      this.account.updateContactIsMe({ ...me, brivelSettings });
    }
    return !!saved;
  }

  private text(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`manageClub.ngb.${key}`, values);
  }
}
