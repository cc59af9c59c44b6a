import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { Router } from '@angular/router';
import { ContactLabelUtilsService } from '@app/contacts/data/contact-label-utils.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { ManageService } from '@app/home/data/manage.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { ClubService } from '@app/session/data/club.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { wasOpenedFrom } from '@app/shared/data/go-back';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { formatSelection } from '@app/shared/format-selection';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { NoAlertBannerPage } from '@app/shared/no-alert-banner-page';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { teamEmailName } from '@common/mail-name';
import { fullName } from '@common/members';
import {
  BASKETBALL,
  CRICKET,
  FOOTBALL,
  HANDBALL,
  HOCKEY,
  NETBALL,
  OTHER_SPORT,
  ROUNDERS,
  RUGBY,
  TENNIS,
  VOLLEYBALL,
} from '@common/sports';
import { DAY_MS } from '@common/time';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EditTeamsService } from '../data/edit-teams.service';
import { cleanMessage } from '../data/group-message';
import {
  allowsTopLevelRows,
  endOfSubtree,
  flattenTree,
  hasSections,
  type LabelRow,
  rootSectionOf,
} from '../data/label-order';

const sports = {
  football: FOOTBALL,
  hockey: HOCKEY,
  netball: NETBALL,
  rugby: RUGBY,
  cricket: CRICKET,
  basketball: BASKETBALL,
  tennis: TENNIS,
  volleyball: VOLLEYBALL,
  handball: HANDBALL,
  rounders: ROUNDERS,
  other: OTHER_SPORT,
};
const purposes = [
  'displayTeam',
  'displaySubSection',
  'displayAddressBook',
  'displayRegistration',
  'displayManagement',
  'openGroup',
] as const;
/** How far ahead clubs plan their events. */
const PLANNING_PERIOD_MS = 366 * DAY_MS;

/** How many members are named if a team can't be deleted. */
const MAX_NAMES = 2;
const formatCommands = ['bold', 'italic', 'underline', 'justifyLeft', 'justifyCenter'] as const;

/** The form for a team, group or section, with its name, its place in the club and its purpose. */
@Component({
  selector: 'app-edit-team-detail',
  imports: [ionic, ColorPickerComponent, FormsModule, ModalHeadComponent, SafePipe, TranslatePipe],
  templateUrl: './edit-team-detail.page.html',
  styleUrl: './edit-team-detail.page.css',
})
export class EditTeamDetailPage extends NoAlertBannerPage {
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly events = inject(EventFixtureService);
  private readonly editTeams = inject(EditTeamsService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly manage = inject(ManageService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  private readonly toasts = inject(ToastService);
  private readonly labelUtils = inject(ContactLabelUtilsService);

  /** The id of the team from the URL, or "new" for a new team. */
  readonly contactLabelId = input.required<string>();
  /** Whether the form was opened over a page that needs a team. */
  readonly createTeamModal = input(false);

  protected readonly sports = Object.entries(sports);
  protected readonly purposes = purposes;
  protected readonly formatCommands = formatCommands;
  protected readonly mailDomain = Environment.teamMailDomain;
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly labelId = computed(() =>
    this.contactLabelId() === 'new' ? -1 : Number(this.contactLabelId()),
  );
  private readonly contactLabels = toSignal(this.labels.currentContactLabels);
  private readonly rows = computed(() =>
    this.contactLabels() ? flattenTree(this.labels.getLabelTree()) : undefined,
  );

  private readonly edits = signal<Partial<ContactLabel>>({});
  /** The team with the unsaved changes. Undefined until it is loaded. */
  protected readonly viewContactLabel = computed(() => {
    const rows = this.rows();
    if (!rows) return undefined;
    const isNew = this.labelId() < 0;
    const label = isNew ? this.createNewLabel() : findLabel(rows, this.labelId());
    return label && { ...label, ...this.edits() };
  });
  /** Whether the team doesn't exist any more, for example because somebody has deleted it. */
  protected readonly isGone = computed(() => !!this.rows()?.length && !this.viewContactLabel());
  /** Whether the person is writing a message for the team and hasn't confirmed it yet. */
  protected readonly isWriting = signal(false);
  protected readonly notChanged = computed(() => !Object.keys(this.edits()).length && !this.isWriting());
  /** The rows to which the team can be moved. This leaves out the team itself and everything below it. */
  protected readonly listContactLabels = computed(() => {
    const rows = this.rows() ?? [];
    const start = rows.findIndex(({ label }) => label.contactLabelId === this.labelId());
    if (start === -1) return rows;
    const end = endOfSubtree(rows, start);
    return [...rows.slice(0, start), ...rows.slice(end)];
  });
  protected readonly isRoot = computed(
    () => rootSectionOf(this.rows() ?? [])?.contactLabelId === this.labelId(),
  );
  protected readonly canBeTopLevel = computed(() => {
    const label = this.viewContactLabel();
    if (!label) return false;
    const hasParent = Number(label.parentContactLabelId) > 0;
    const isAlreadyTopLevel = this.labelId() > 0 && !hasParent;
    return isAlreadyTopLevel || allowsTopLevelRows(this.rows() ?? []);
  });
  private isEmailNameTyped = false;
  private isTeamPurposeTouched = false;

  protected readonly editHTML = signal(false);
  protected readonly tempHTML = linkedSignal(
    () => this.viewContactLabel()?.customHtml || this.language.text('clubTools.team.defaultMessage'),
  );
  private readonly editor = viewChild<ElementRef<HTMLElement>>('editor');

  constructor() {
    super();
    this.userActions.record('editGroup/Team');
    guardUnsavedChanges(() => !this.notChanged(), this);
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected override canLeave(): Promise<boolean> {
    return this.canDeactivate();
  }

  private createNewLabel(): Partial<ContactLabel> {
    const purposeFlags = purposes.map((purpose) => [purpose, purpose === 'displayTeam'] as const);
    return {
      contactLabelId: -1,
      name: '',
      parentContactLabelId: this.suggestParentId(),
      sportCodeId: this.currentClub().sportCodeId,
      displayCommunications: true,
      ...Object.fromEntries(purposeFlags),
    };
  }

  /** The section or group in which a new team is created. Undefined if the person has to choose one. */
  private suggestParentId(): number | undefined {
    const rows = this.rows() ?? [];
    const selectedId = this.createTeamModal() ? -1 : this.editTeams.selectedContactLabel;
    // The selected group may have been deleted, or belong to another club.
    const selectedLabel = findLabel(rows, selectedId);
    if (selectedLabel) return selectedLabel.contactLabelId;
    // If the club has sections, a new team has to be in one of them, or it would appear in no section's calendar.
    if (hasSections(rows)) return undefined;
    return rootSectionOf(rows)?.contactLabelId ?? 0;
  }

  protected valueChanged(change: Partial<ContactLabel>): void {
    this.edits.update((edits) => ({ ...edits, ...change }));
    const isNew = this.labelId() < 0;
    const suggestsEmailName = isNew && !this.isEmailNameTyped;
    if (change.name !== undefined && suggestsEmailName) {
      const emailUserName = teamEmailName(change.name);
      this.edits.update((edits) => ({ ...edits, emailUserName }));
    }
  }

  protected togglePurpose(purpose: (typeof purposes)[number], isOn: boolean): void {
    if (purpose === 'displayTeam') {
      this.isTeamPurposeTouched = true;
    }
    const isNew = this.labelId() < 0;
    const isOtherPurpose = purpose !== 'openGroup' && isOn;
    if (isNew && !this.isTeamPurposeTouched && isOtherPurpose) {
      // A new entry is a team at first. It stops being one if the person chooses another purpose.
      this.valueChanged({ displayTeam: false, [purpose]: isOn });
    } else {
      this.valueChanged({ [purpose]: isOn });
    }
  }

  /** Changes the name in the team's email address, without characters that it can't contain. */
  protected changeEmailName(field: HTMLIonInputElement): void {
    this.isEmailNameTyped = true;
    const typedName = String(field.value).toLowerCase();
    const emailUserName = typedName.replace(/[^a-z\d._-]/g, '');
    field.value = emailUserName;
    this.valueChanged({ emailUserName });
  }

  protected setExcludedFromFixtures(excludeFromClubFixtures: boolean): void {
    const sitesData = this.viewContactLabel()?.sitesData;
    if (sitesData) {
      this.valueChanged({ sitesData: { ...sitesData, excludeFromClubFixtures } });
    }
  }

  protected explainPurpose(tap: Event, purpose: string): void {
    void this.moreInfo.moreInfo(tap, {
      heading: `clubTools.team.kinds.${purpose}`,
      message: `clubTools.team.about.${purpose}`,
    });
  }

  protected toggleEditor(isOpen: boolean): void {
    this.editHTML.set(isOpen);
    this.isWriting.set(false);
  }

  protected formatText(command: (typeof formatCommands)[number]): void {
    this.editor()?.nativeElement.focus();
    formatSelection(command);
    this.isWriting.set(true);
  }

  /** Closes the editor. With `isSaved`, its message becomes one of the team's changes. */
  protected handleMessage(isSaved: boolean): void {
    const message = cleanMessage(this.editor()?.nativeElement.innerHTML ?? '');
    this.toggleEditor(false);
    if (isSaved && message) {
      this.valueChanged({ customHtml: message });
    }
  }

  protected readonly saveChanges = new Task(async () => {
    if (this.isWriting()) {
      this.handleMessage(true);
    }
    const label = this.viewContactLabel();
    if (!label?.name?.trim()) return;
    if (label.parentContactLabelId === undefined) {
      await this.toasts.presentToast('clubTools.team.choosePlace');
      return;
    }

    const fields = await this.getFieldsToSave();
    if (!fields) return;
    const isSaved = await this.labels.updateContactLabel(fields);
    if (!isSaved) return;

    this.edits.set({});
    await this.toasts.presentToast('clubTools.team.saved');
    await this.goBack();
  });

  /** Returns all fields of a new team, and only the changed ones of an existing team. */
  private async getFieldsToSave(): Promise<Partial<ContactLabel> | undefined> {
    const isNew = this.labelId() < 0;
    if (!isNew) return this.getChangedFields();
    const label = this.viewContactLabel();
    return { ...label, name: label?.name?.trim() };
  }

  /** Returns undefined if the team has been deleted in the meantime. The page then says so. */
  private async getChangedFields(): Promise<Partial<ContactLabel> | undefined> {
    const isRefreshed = await this.labels.refreshLabels();
    if (!isRefreshed || this.isGone()) return undefined;

    const { name, sitesData, ...otherEdits } = this.edits();
    const changedFields: Partial<ContactLabel> = { contactLabelId: this.labelId(), ...otherEdits };
    if (name !== undefined) {
      changedFields.name = name.trim();
    }
    if (sitesData) {
      const storedLabel = findLabel(this.rows() ?? [], this.labelId());
      const { excludeFromClubFixtures } = sitesData;
      changedFields.sitesData = { ...storedLabel?.sitesData, excludeFromClubFixtures };
    }
    return changedFields;
  }

  protected readonly deleteTeam = new Task(async () => {
    const teamName = this.viewContactLabel()?.name ?? '';
    const isConfirmed = await this.confirmDeletion(teamName);
    if (!isConfirmed) return;

    const membersLeft = await this.findMembersWithoutOtherTeam();
    // If the members can't be loaded, some of them might have no other team.
    if (!membersLeft) return;
    if (membersLeft.length) {
      await this.alerts.showMessage(undefined, this.membersLeftText(membersLeft));
      return;
    }

    const result = await this.labels.deleteContactLabel(this.labelId());
    if (result === 'hasChildLabels') {
      await this.alerts.showMessage(undefined, this.language.text('clubTools.team.hasChildren'));
      return;
    }
    if (!result) return;

    this.edits.set({});
    void this.toasts.presentToast(this.language.text('clubTools.team.deleted', { teamName }));
    await this.goBack();
  });

  /** Asks whether to delete the team, and says how many events would be deleted with it. */
  private async confirmDeletion(teamName: string): Promise<boolean> {
    const eventCount = await this.loader.withLoader(() => this.countEventsOfOnlyThisTeam());
    // If the number of events isn't known, don't ask.
    if (eventCount === false) return false;

    let question = this.language.text('clubTools.team.deleteQuestion', { teamName });
    if (eventCount) {
      question += ` ${this.language.text('clubTools.team.deletesEvents', { count: eventCount })}`;
    }
    return this.alerts.confirm('clubTools.team.delete', question, 'Delete');
  }

  /** Returns the members who are in no other team, or false if they can't be loaded. */
  private async findMembersWithoutOtherTeam() {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    return this.loader.withLoader(() => this.labelUtils.checkEmpty(this.labelId(), labels));
  }

  /**
   * The number of upcoming events that are only for this team, and would be deleted with it. Returns false if the
   * server doesn't say.
   */
  private async countEventsOfOnlyThisTeam(): Promise<number | false> {
    const now = Date.now();
    const labelId = this.labelId();
    const events = await this.events.getClubEvents(now, now + PLANNING_PERIOD_MS, [], [labelId]);
    if (!events) return false;

    const eventsOfOnlyThisTeam = events.filter((event) =>
      event.contactLabelIds.every((id) => id === labelId),
    );
    return eventsOfOnlyThisTeam.length;
  }

  /** Says who would be left without a team, such as "Ann Lee, Bo Li and 3 others". */
  private membersLeftText(members: readonly Contact[]): string {
    const names = members.slice(0, MAX_NAMES).map(fullName);
    const otherCount = members.length - MAX_NAMES;
    if (otherCount > 0) {
      names.push(this.language.text('clubTools.team.others', { count: otherCount }));
    }
    const list = new Intl.ListFormat(this.language.current()).format(names);
    return this.language.text('clubTools.team.notEmpty', { count: members.length, names: list });
  }

  async canDeactivate(): Promise<boolean> {
    if (this.notChanged()) return true;
    return this.alerts.confirm('clubTools.team.back', 'clubTools.team.backText', 'clubTools.team.goBack');
  }

  protected async goBack(): Promise<void> {
    if (this.createTeamModal()) return this.close();

    const isMobile = this.resolution.isMobileResolution;
    const listUrl = isMobile ? '/app/manage/editTeams' : '/app/manage/md/editTeams';
    const isNew = this.labelId() < 0;
    if (isNew && wasOpenedFrom(this.router, listUrl)) {
      this.navigation.back();
    } else {
      await this.navigation.navigateBack(listUrl);
    }
  }
}

function findLabel(rows: readonly LabelRow[], contactLabelId: number): ContactLabel | undefined {
  return rows.find(({ label }) => label.contactLabelId === contactLabelId)?.label;
}
