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
import { ModalService } from '@app/shared/modal.service';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyPlayersData, VimblyPost, VimblyTeamsheetPerson } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { tallSheet } from '../data/looks';
import { mediaStorageUrl } from '../data/media-item';
import { type ListPosition, moveRows } from '../data/organised-lists';
import { fullNameOf, type OrganisedTeamsheet } from '../data/teamsheet-names';
import { createPlayer } from '../vimbly.screens';

type Lists = Pick<OrganisedTeamsheet, 'teamsheet' | 'subStaff'>;
type ListName = keyof Lists;

const HIDDEN_POSITION = '!hidden';

/**
 * Identifies a row even if the person's data changes. Otherwise, the row would be created again and miss the next tap.
 */
const ROW_ID = Symbol('row');
let lastRowId = 0;
const withRowId = (person: VimblyTeamsheetPerson) => ({ ...person, [ROW_ID]: ++lastRowId });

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
    const copies = (people: readonly VimblyTeamsheetPerson[]) =>
      people.map((person) => withRowId({ ...person, fullName: fullNameOf(person) }));
    return { teamsheet: copies(this.teamsheet()), subStaff: copies(this.subStaff()) };
  });
  protected readonly lists = linkedSignal(() => this.initialLists());
  protected readonly heading = linkedSignal(() => this.staffHeading());
  protected readonly editingStaffHeading = signal(false);
  protected readonly hasChanges = () =>
    this.lists() !== this.initialLists() || this.heading() !== this.staffHeading();
  private readonly headingField = viewChild<ElementRef<HTMLInputElement>>('headingField');

  protected readonly isSquad = computed(() => this.template() === 'squad');
  protected readonly listNames = computed((): ListName[] =>
    this.isSquad() ? ['teamsheet'] : ['teamsheet', 'subStaff'],
  );
  protected readonly hiddenPosition = HIDDEN_POSITION;
  protected readonly getRowId = (person: VimblyTeamsheetPerson & { [ROW_ID]?: number }) => person[ROW_ID];
  /** The selected rows, which are moved together. */
  private readonly selectedRowIds = signal<ReadonlySet<number | undefined>>(new Set());
  protected readonly isSelected = (person: VimblyTeamsheetPerson) =>
    this.selectedRowIds().has(this.getRowId(person));

  protected thumbnail({ thumbsDirectory }: ClubMedia): string {
    return mediaStorageUrl(`${thumbsDirectory}/d.png`);
  }

  /** For example "Captain: Noor Haddad" */
  protected getLabel(what: string, { fullName = '' }: VimblyTeamsheetPerson): string {
    return this.language.text(`Vimbly.builder.components.organise.${what}`, { name: fullName });
  }

  protected changePerson(list: ListName, index: number, change: Partial<VimblyTeamsheetPerson>): void {
    this.lists.update((lists) => ({
      ...lists,
      [list]: lists[list].map((person, place) => (place === index ? { ...person, ...change } : person)),
    }));
  }

  protected toggleSelected(person: VimblyTeamsheetPerson): void {
    const row = this.getRowId(person);
    this.selectedRowIds.update((chosen) => {
      const next = new Set(chosen);
      if (!next.delete(row)) {
        next.add(row);
      }
      return next;
    });
  }

  protected dropPerson({
    previousContainer,
    container,
    previousIndex,
    currentIndex,
  }: CdkDragDrop<ListName>): void {
    this.movePeople(
      { list: previousContainer.data, index: previousIndex },
      { list: container.data, index: currentIndex },
    );
  }

  /** Moves a person with the arrow keys, also from one list to the other. */
  protected moveWithArrowKey(event: Event, list: ListName, index: number, by: 1 | -1): void {
    event.preventDefault();
    const to = index + by;
    const other = list === 'teamsheet' ? 'subStaff' : 'teamsheet';
    if (to >= 0 && to < this.lists()[list].length) {
      this.movePeople({ list, index }, { list, index: to });
    } else if (!this.isSquad() && (list === 'teamsheet') === by > 0) {
      this.movePeople({ list, index }, { list: other, index: by > 0 ? 0 : this.lists()[other].length });
    }
  }

  private movePeople(from: ListPosition<ListName>, to: ListPosition<ListName>): void {
    const withoutCaptain = (people: VimblyTeamsheetPerson[]) =>
      people.map((person) => (person.isCaptain ? { ...person, isCaptain: false } : person));
    this.lists.update((lists) => {
      const moved = moveRows(lists, from, to, this.isSelected);
      return { ...moved, subStaff: withoutCaptain(moved.subStaff) };
    });
  }

  protected editStaffHeading(): void {
    this.editingStaffHeading.set(true);
    setTimeout(() => this.headingField()?.nativeElement.focus(), 100);
  }

  protected async addPlayer(): Promise<void> {
    const answer = await this.modals.open(createPlayer, { modify: true, new: true }, tallSheet);
    const added = answer && 'added' in answer ? (answer.added as VimblyTeamsheetPerson) : undefined;
    if (added) {
      this.lists.update((lists) => ({ ...lists, teamsheet: [...lists.teamsheet, withRowId(added)] }));
    }
  }

  protected async editPlayer(person: VimblyTeamsheetPerson, index: number, list: ListName): Promise<void> {
    const inputs = {
      modify: true,
      person,
      template: this.template(),
      sectionData: this.sectionData(),
      socialPost: this.socialPost(),
    };
    const answer = await this.modals.open(createPlayer, inputs, tallSheet);
    if (answer && 'updated' in answer) {
      this.changePerson(list, index, answer.updated as VimblyTeamsheetPerson);
    }
    if (answer && 'deleted' in answer) {
      this.lists.update((lists) => ({ ...lists, [list]: lists[list].filter((_, place) => place !== index) }));
    }
  }

  protected async done(): Promise<void> {
    await this.close({ ...this.lists(), staffHeading: this.heading() });
  }
}
