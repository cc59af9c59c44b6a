/*
 * Edits copies of the two lists of people and returns them, together with the heading, when the
 * user is done. The inputs feed computed copies, and linked signals on top of these hold the
 * working state that drags, arrow keys and the player form change. Each change replaces the whole
 * lists object instead of altering it, which is what the check for unsaved changes relies on. Rows
 * are recognised by an id under a symbol key, since the person objects are replaced on each edit.
 */
import {
  CdkDrag,
  type CdkDragDrop,
  CdkDragHandle,
  CdkDropList,
  CdkDropListGroup,
} from '@angular/cdk/drag-drop';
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
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, tallSheet } from '@app/shared/modal.service';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPlayersData, VimblyPost, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { mediaStorageUrl } from '../data/media-item';
import { type ListPosition, moveRows } from '../data/organised-lists';
import { fullNameOf, HIDDEN_POSITION, type OrganisedTeamsheet } from '../data/teamsheet-names';
import { withToggled } from '../data/with-toggled';
import { createPlayer } from '../vimbly.screens';

type Lists = Pick<OrganisedTeamsheet, 'teamsheet' | 'subStaff'>;
type ListName = keyof Lists;

/** The id of a row. It stays the same while the person's data is edited, so that the row isn't created again. */
const ROW_ID = Symbol('row');

/** How long the field for the heading needs to appear. */
const FIELD_RENDER_MS = 100;

/**
 * Shared by all instances of the page, so an id isn't given out twice while the app runs. The
 * first id is 1.
 */
let lastRowId = 0;

/**
 * Returns a copy and leaves the given person alone. Object spread copies the symbol key too, so
 * later copies of the row keep the id, while `JSON.stringify` skips it.
 */
function withRowId(person: VimblyTeamsheetPerson) {
  lastRowId++;
  return { ...person, [ROW_ID]: lastRowId };
}

/** Sorts the people on a post, and edits their numbers and positions. */
@Component({
  selector: 'app-organise-teamsheet',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkDrag,
    CdkDragHandle,
    CdkDropList,
    CdkDropListGroup,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './organise-teamsheet.page.html',
  styleUrls: ['../posts-parts.css', './organise-teamsheet.page.css'],
})
export class OrganiseTeamsheetComponent extends FormScreen<OrganisedTeamsheet> {
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);

  readonly teamsheet = input<readonly VimblyTeamsheetPerson[]>([]);
  readonly subStaff = input<readonly VimblyTeamsheetPerson[]>([]);
  readonly staffHeading = input('');
  readonly template = input<string>('');
  readonly sectionData = input<VimblyPlayersData>();
  readonly socialPost = input<VimblyPost>();

  /** Copies of the people, so that closing the page without "Done" changes nothing. */
  private readonly initialLists = computed((): Lists => {
    const copyPerson = (person: VimblyTeamsheetPerson) =>
      withRowId({ ...person, fullName: fullNameOf(person) });
    return { teamsheet: this.teamsheet().map(copyPerson), subStaff: this.subStaff().map(copyPerson) };
  });
  /**
   * Can be changed locally, but starts again from fresh copies if one of the inputs changes, which
   * drops the edits made so far.
   */
  protected readonly lists = linkedSignal(() => this.initialLists());
  protected readonly heading = linkedSignal(() => this.staffHeading());
  protected readonly editingStaffHeading = signal(false);
  /**
   * The lists are compared by reference. Moving a person away and back therefore still counts as a
   * change, while a heading that is typed back to its old text doesn't.
   */
  protected readonly hasChanges = () =>
    this.lists() !== this.initialLists() || this.heading() !== this.staffHeading();
  private readonly headingField = viewChild<ElementRef<HTMLInputElement>>('headingField');

  protected readonly isSquad = computed(() => this.template() === 'squad');
  /**
   * A squad shows one list only. Its `subStaff` remains in `lists` and is still returned by
   * `done`.
   */
  protected readonly listNames = computed((): ListName[] =>
    this.isSquad() ? ['teamsheet'] : ['teamsheet', 'subStaff'],
  );
  protected readonly hiddenPosition = HIDDEN_POSITION;
  protected readonly getRowId = (person: VimblyTeamsheetPerson & { [ROW_ID]?: number }) => person[ROW_ID];
  /** The selected rows, which are moved together. */
  private readonly selectedRowIds = signal<ReadonlySet<number | undefined>>(new Set());
  /**
   * Looks the person up by row id, not by object, so that a selected row stays selected after its
   * fields are edited.
   */
  protected readonly isSelected = (person: VimblyTeamsheetPerson) =>
    this.selectedRowIds().has(this.getRowId(person));

  protected thumbnail({ thumbsDirectory }: ClubMedia): string {
    return mediaStorageUrl(`${thumbsDirectory}/d.png`);
  }

  /** The label of a field for screen readers, for example "Captain: Noor Haddad". */
  protected getLabel(field: string, { fullName = '' }: VimblyTeamsheetPerson): string {
    return this.language.text(`Vimbly.builder.components.organise.${field}`, { name: fullName });
  }

  protected changePerson(
    listName: ListName,
    index: number,
    changedFields: Partial<VimblyTeamsheetPerson>,
  ): void {
    // Copies the list and the person before changing them, so that the objects in `initialLists`
    // stay as they were. An index without a person changes no row. The row id survives, because
    // the changed fields are laid over the existing person.
    this.lists.update((lists) => {
      const people = [...lists[listName]];
      const person = people[index];
      if (person) {
        people[index] = { ...person, ...changedFields };
      }
      return { ...lists, [listName]: people };
    });
  }

  protected toggleSelected(person: VimblyTeamsheetPerson): void {
    const rowId = this.getRowId(person);
    this.selectedRowIds.update((selectedIds) => withToggled(selectedIds, rowId));
  }

  /**
   * The `data` of each drop container is the name of its list. Both containers are the same if the
   * person is moved within one list.
   */
  protected dropPerson(drop: CdkDragDrop<ListName>): void {
    this.movePeople(
      { list: drop.previousContainer.data, index: drop.previousIndex },
      { list: drop.container.data, index: drop.currentIndex },
    );
  }

  /** Moves a person with the arrow keys, also from one list to the other. */
  protected moveWithArrowKey(event: Event, list: ListName, index: number, step: 1 | -1): void {
    // Keeps the browser from scrolling the page with the same key press.
    event.preventDefault();
    const lists = this.lists();
    const newIndex = index + step;
    const staysInList = newIndex >= 0 && newIndex < lists[list].length;
    const hasTwoLists = !this.isSquad();
    if (staysInList) {
      this.movePeople({ list, index }, { list, index: newIndex });
    } else if (hasTwoLists && list === 'teamsheet' && step === 1) {
      // Past the end of the first list, the person becomes the first substitute. With 11 players,
      // the last has index 10; a step of 1 gives 11, which is outside the list, so the row goes to
      // index 0 of `subStaff`.
      this.movePeople({ list, index }, { list: 'subStaff', index: 0 });
    } else if (hasTwoLists && list === 'subStaff' && step === -1) {
      // Going up from the first substitute puts the person after the last player, which is the
      // index equal to the list's length.
      this.movePeople({ list, index }, { list: 'teamsheet', index: lists.teamsheet.length });
    }
  }

  /** Moves a person, or all selected people together. Somebody who becomes a substitute can't stay the captain. */
  private movePeople(from: ListPosition<ListName>, to: ListPosition<ListName>): void {
    this.lists.update((lists) => {
      const newLists = moveRows(lists, from, to, this.isSelected);
      // Runs on the complete result of the move, so it also covers a captain who was moved along
      // as part of a selection. People who aren't captain keep their object.
      const subStaff = newLists.subStaff.map((person) =>
        person.isCaptain ? { ...person, isCaptain: false } : person,
      );
      return { ...newLists, subStaff };
    });
  }

  protected editStaffHeading(): void {
    this.editingStaffHeading.set(true);
    const focusField = () => this.headingField()?.nativeElement.focus();
    // The field is only rendered after the signal is set, so it can't receive the focus right
    // away. If it isn't there after the delay, nothing happens.
    setTimeout(focusField, FIELD_RENDER_MS);
  }

  protected async addPlayer(): Promise<void> {
    const result = await this.modals.open(createPlayer, { modify: true, new: true }, tallSheet);
    if (result && 'added' in result) {
      // The new person comes from the form without a row of this page, so it needs its own id
      // before it joins the end of the team list.
      const newPerson = withRowId(result.added as VimblyTeamsheetPerson);
      this.lists.update((lists) => ({ ...lists, teamsheet: [...lists.teamsheet, newPerson] }));
    }
  }

  /**
   * Opens the form for an existing person. The result decides what happens: `updated` is merged
   * into the row, `deleted` removes the row at that index, and closing without a result changes
   * nothing.
   */
  protected async editPlayer(
    person: VimblyTeamsheetPerson,
    index: number,
    listName: ListName,
  ): Promise<void> {
    const inputs = {
      modify: true,
      person,
      template: this.template(),
      sectionData: this.sectionData(),
      socialPost: this.socialPost(),
    };
    const result = await this.modals.open(createPlayer, inputs, tallSheet);
    if (result && 'updated' in result) {
      this.changePerson(listName, index, result.updated as VimblyTeamsheetPerson);
    }
    if (result && 'deleted' in result) {
      this.lists.update((lists) => {
        const remainingPeople = lists[listName].filter((_person, personIndex) => personIndex !== index);
        return { ...lists, [listName]: remainingPeople };
      });
    }
  }

  /**
   * Hands the edited copies to whoever opened the page, with the heading under the name
   * `staffHeading`.
   */
  protected async done(): Promise<void> {
    await this.close({ ...this.lists(), staffHeading: this.heading() });
  }
}
