import {
  CdkDrag,
  type CdkDragDrop,
  CdkDragHandle,
  CdkDragPreview,
  CdkDropList,
} from '@angular/cdk/drag-drop';
import { Component, computed, ElementRef, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isLive } from '@common/members';
import { wait } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { EditTeamsService } from '../data/edit-teams.service';
import {
  endOfSubtree,
  findDropPosition,
  flattenTree,
  type LabelRow,
  rootSectionOf,
} from '../data/label-order';
import { structureExplained } from '../manage-club.screens';

/** A row changes its group when it is moved sideways by this distance, in pixels. */
const INDENT_PX = 28;
const RELOAD_TIME_MS = 4000;
/** A row can also be dropped this far outside the list, in pixels. */
const DROP_MARGIN_PX = 60;

/** The club's sections, teams and groups as a tree, in which they can be sorted. */
@Component({
  selector: 'app-edit-teams',
  imports: [
    ionic,
    CdkDrag,
    CdkDragHandle,
    CdkDragPreview,
    CdkDropList,
    ContactLabelIconComponent,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './edit-teams.page.html',
  styleUrl: './edit-teams.page.css',
})
export class EditTeamsPage {
  private readonly editTeams = inject(EditTeamsService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly labels = inject(ContactLabelService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly tutorials = inject(TutorialOpenerService);

  private readonly contactLabels = toSignal(this.labels.currentContactLabels);
  protected readonly rows = computed(() => this.contactLabels() && flattenTree(this.labels.getLabelTree()));

  protected readonly hasRoot = computed(() => !!rootSectionOf(this.rows() ?? []));

  protected badgesOf(label: ContactLabel): string[] {
    const badges = {
      addressBook: label.displayAddressBook,
      subSection: label.displaySubSection,
      team: label.displayTeam,
      registration: label.displayRegistration,
      management: label.displayManagement,
      noCommunications: label.displayCommunications === false,
    };
    const visibleBadges = Object.entries(badges).filter(([, isVisible]) => isVisible);
    return visibleBadges.map(([name]) => name);
  }

  /** Moves a row to its new place. If it was dropped outside the list, it goes back to the old one. */
  protected async dropRow(drop: CdkDragDrop<LabelRow[]>): Promise<void> {
    const { top, bottom } = drop.container.element.nativeElement.getBoundingClientRect();
    const { y } = drop.dropPoint;
    const isNearList = y >= top - DROP_MARGIN_PX && y <= bottom + DROP_MARGIN_PX;
    if (!drop.isPointerOverContainer && !isNearList) return;

    const levels = Math.round(drop.distance.x / INDENT_PX);
    await this.moveRow(drop.previousIndex, drop.currentIndex, levels);
  }

  /**
   * Moves a row with the arrow keys: up and down within its group, left out of the group, and right into the group
   * above.
   */
  protected async moveWithArrowKey(event: KeyboardEvent, rowIndex: number): Promise<void> {
    const rows = this.rows() ?? [];
    const moves: Record<string, { newIndex: number; levels: number }> = {
      ArrowUp: { newIndex: Math.max(0, rowIndex - 1), levels: 0 },
      ArrowDown: { newIndex: endOfSubtree(rows, rowIndex), levels: 0 },
      ArrowLeft: { newIndex: rowIndex, levels: -1 },
      ArrowRight: { newIndex: rowIndex, levels: 1 },
    };
    const move = moves[event.key];
    const labelId = rows[rowIndex]?.label.contactLabelId;
    if (!move || !labelId) return;

    event.preventDefault();
    await this.moveRow(rowIndex, move.newIndex, move.levels);
    // The row loses the keyboard's focus when it moves, so move the focus back.
    const handle = `[data-label="${labelId}"] .handle`;
    setTimeout(() => this.element.querySelector<HTMLElement>(handle)?.focus());
  }

  /** `levels` says how far the row moves into a group, or out of its groups if the number is negative. */
  private async moveRow(from: number, to: number, levels: number): Promise<void> {
    const rows = this.rows() ?? [];
    const label = rows[from]?.label;
    const newPosition = findDropPosition(rows, from, to, levels);
    if (!label || !newPosition) return;

    const update = { contactLabelId: label.contactLabelId, ...newPosition };
    const isInOtherGroup = newPosition.parentContactLabelId !== label.parentContactLabelId;
    await this.loader.withLoader(async () => {
      if (isInOtherGroup) {
        await this.labels.updateContactLabel(update);
      } else {
        await this.labels.reorderContactLabel(update);
      }
    });
  }

  protected async editTeam(label: ContactLabel): Promise<void> {
    if (isLive(label)) {
      await this.navigation.navigateForward(`${this.managePath}editTeam/${label.contactLabelId}`);
    }
  }

  protected async newTeam(contactLabelId = -1): Promise<void> {
    this.editTeams.selectedContactLabel = contactLabelId;
    await this.navigation.navigateForward(`${this.managePath}editTeam/new`);
  }

  protected readonly reloadTeams = new Task(() =>
    this.loader.withLoader(async () => {
      this.labels.getLatestContactLabels();
      await wait(RELOAD_TIME_MS);
    }),
  );

  protected async explainStructure(): Promise<void> {
    await this.modals.open(structureExplained, {});
  }

  protected openTutorial(): void {
    void this.tutorials.openTutorial('teams', '');
  }

  private get managePath(): string {
    return this.resolution.isMobileResolution ? '/app/manage/' : '/app/manage/md/';
  }
}
