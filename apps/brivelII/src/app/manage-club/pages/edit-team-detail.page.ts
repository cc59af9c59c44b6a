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
import { allowsTopLevelRows, flattenTree, hasSections, rootSectionOf } from '../data/label-order';
import { ManageService } from '../data/manage.service';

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
    const label = rows.find((row) => row.label.contactLabelId === this.labelId())?.label;
    return label || this.labelId() < 0 ? { ...(label ?? this.createNewLabel()), ...this.edits() } : undefined;
  });
  /** Whether the team doesn't exist any more, for example because somebody has deleted it. */
  protected readonly isGone = computed(() => !!this.rows()?.length && !this.viewContactLabel());
  /** Whether the editor contains a message that isn't among the team's changes yet. */
  protected readonly isWriting = signal(false);
  protected readonly notChanged = computed(() => !Object.keys(this.edits()).length && !this.isWriting());
  /** The rows to which the team can be moved. This leaves out the team itself and everything below it. */
  protected readonly listContactLabels = computed(() => {
    const rows = this.rows() ?? [];
    const own = rows.findIndex(({ label }) => label.contactLabelId === this.labelId());
    const depth = rows[own]?.depth ?? 0;
    const end = rows.findIndex((row, index) => index > own && row.depth <= depth);
    const isOwn = (index: number) => own >= 0 && index >= own && (end < 0 || index < end);
    return rows.filter((_, index) => !isOwn(index));
  });
  protected readonly isRoot = computed(
    () => rootSectionOf(this.rows() ?? [])?.contactLabelId === this.labelId(),
  );
  protected readonly canBeTopLevel = computed(() => {
    const label = this.viewContactLabel();
    if (!label) return false;
    const isOnTop = this.labelId() > 0 && !(Number(label.parentContactLabelId) > 0);
    return isOnTop || allowsTopLevelRows(this.rows() ?? []);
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
    const rows = this.rows() ?? [];
    const chosen = this.createTeamModal() ? -1 : this.editTeams.selectedContactLabel;
    // The chosen group may have been deleted, or belong to another club.
    const above = rows.find(({ label }) => label.contactLabelId === chosen)?.label;
    // If the club has sections, a new team has to be in one of them, or it would appear in no section's calendar.
    const usualParentId = hasSections(rows) ? undefined : (rootSectionOf(rows)?.contactLabelId ?? 0);
    return {
      contactLabelId: -1,
      name: '',
      parentContactLabelId: above?.contactLabelId ?? usualParentId,
      sportCodeId: this.currentClub().sportCodeId,
      displayCommunications: true,
      ...Object.fromEntries(purposes.map((kind) => [kind, kind === 'displayTeam'])),
    };
  }

  protected valueChanged(change: Partial<ContactLabel>): void {
    this.edits.update((edits) => ({ ...edits, ...change }));
    if (change.name !== undefined && this.labelId() < 0 && !this.isEmailNameTyped) {
      const emailUserName = teamEmailName(change.name);
      this.edits.update((edits) => ({ ...edits, emailUserName }));
    }
  }

  protected togglePurpose(kind: (typeof purposes)[number], isOn: boolean): void {
    if (kind === 'displayTeam') {
      this.isTeamPurposeTouched = true;
    }
    // A new entry is a team at first. It stops being one if the person chooses another type.
    const isOther = this.labelId() < 0 && !this.isTeamPurposeTouched && isOn && kind !== 'openGroup';
    this.valueChanged({ ...(isOther && { displayTeam: false }), [kind]: isOn });
  }

  protected changeEmailName(field: HTMLIonInputElement): void {
    this.isEmailNameTyped = true;
    const emailUserName = String(field.value)
      .toLowerCase()
      .replace(/[^a-z\d._-]/g, '');
    // Removes characters from the field that an email address can't contain.
    field.value = emailUserName;
    this.valueChanged({ emailUserName });
  }

  protected setExcludedFromFixtures(excludeFromClubFixtures: boolean): void {
    const sitesData = this.viewContactLabel()?.sitesData;
    if (sitesData) {
      this.valueChanged({ sitesData: { ...sitesData, excludeFromClubFixtures } });
    }
  }

  protected explainPurpose(tap: Event, name: string): void {
    void this.moreInfo.moreInfo(tap, {
      heading: `clubTools.team.kinds.${name}`,
      message: `clubTools.team.about.${name}`,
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

  protected handleMessage(isSaved: boolean): void {
    const text = cleanMessage(this.editor()?.nativeElement.innerHTML ?? '');
    this.toggleEditor(false);
    if (isSaved && text) {
      this.valueChanged({ customHtml: text });
    }
  }

  protected readonly saveChanges = new Task(async () => {
    if (this.isWriting()) {
      this.handleMessage(true);
    }
    const name = this.viewContactLabel()?.name?.trim();
    if (!name) return;
    if (this.viewContactLabel()?.parentContactLabelId === undefined) {
      return this.toasts.presentToast('clubTools.team.choosePlace');
    }

    const fields = this.labelId() < 0 ? { ...this.viewContactLabel(), name } : await this.getChangedFields();
    if (!fields || !(await this.labels.updateContactLabel(fields))) return;

    this.edits.set({});
    await this.toasts.presentToast('clubTools.team.saved');
    await this.goBack();
  });

  /**
   * Returns the changed fields of the team, or undefined if the team has been deleted in the meantime. The page then
   * says so.
   */
  private async getChangedFields(): Promise<Partial<ContactLabel> | undefined> {
    if (!(await this.labels.refreshLabels()) || this.isGone()) return undefined;
    const { name, sitesData, ...edits } = this.edits();
    const { excludeFromClubFixtures } = sitesData ?? {};
    const latest = this.rows()?.find(({ label }) => label.contactLabelId === this.labelId())?.label;
    return {
      contactLabelId: this.labelId(),
      ...edits,
      ...(name !== undefined && { name: name.trim() }),
      ...(sitesData && { sitesData: { ...latest?.sitesData, excludeFromClubFixtures } }),
    };
  }

  protected readonly deleteTeam = new Task(async () => {
    const label = this.viewContactLabel();
    const teamName = label?.name ?? '';
    const text = (key: string, values: object) => this.language.text(`clubTools.team.${key}`, { ...values });
    const count = await this.loader.withLoader(() => this.countEventsOfOnlyThisTeam());
    // The question has to say how many events would be deleted. If this isn't known, don't ask.
    if (count === false) return;

    const question = [text('deleteQuestion', { teamName }), count && text('deletesEvents', { count })];
    if (!(await this.alerts.confirm('clubTools.team.delete', question.filter(Boolean).join(' '), 'Delete')))
      return;

    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const members = await this.loader.withLoader(() => this.labelUtils.checkEmpty(this.labelId(), labels));
    // If the members can't be loaded, stop, because some of them might have no other team.
    if (!members) return;
    if (members.length) return this.alerts.showMessage(undefined, this.membersLeftText(members));

    const answer = await this.labels.deleteContactLabel(this.labelId());
    if (answer === 'hasChildLabels') return this.alerts.showMessage(undefined, text('hasChildren', {}));
    if (!answer) return;

    this.edits.set({});
    void this.toasts.presentToast(text('deleted', { teamName }));
    await this.goBack();
  });

  /**
   * The number of upcoming events that are only for this team, and would be deleted with it. Returns false if the
   * server doesn't say.
   */
  private async countEventsOfOnlyThisTeam(): Promise<number | false> {
    const [now, id] = [Date.now(), this.labelId()];
    const events = await this.events.getClubEvents(now, now + PLANNING_PERIOD_MS, [], [id]);
    return events && events.filter((event) => event.contactLabelIds.every((other) => other === id)).length;
  }

  /** Names the people who would be left without a team. Only the first two are named. */
  private membersLeftText(members: readonly Contact[]): string {
    const names = members.map(fullName);
    const others = names.length - 2;
    const list =
      others > 0
        ? [...names.slice(0, 2), this.language.text('clubTools.team.others', { count: others })]
        : names;
    const text = new Intl.ListFormat(this.language.current()).format(list);
    return this.language.text('clubTools.team.notEmpty', { count: names.length, names: text });
  }

  async canDeactivate(): Promise<boolean> {
    if (this.notChanged()) return true;
    return this.alerts.confirm('clubTools.team.back', 'clubTools.team.backText', 'clubTools.team.goBack');
  }

  protected async goBack(): Promise<void> {
    if (this.createTeamModal()) return this.close();
    const list = `/app/manage/${this.resolution.isMobileResolution ? '' : 'md/'}editTeams`;
    if (this.labelId() < 0 && wasOpenedFrom(this.router, list)) return this.navigation.back();
    await this.navigation.navigateBack(list);
  }
}
