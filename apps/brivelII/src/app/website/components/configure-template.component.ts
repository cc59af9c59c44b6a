/*
 * Edits the settings of pages that are generated from a template, such as calendars, news indexes
 * and contact pages. The lower-case template name decides which lists are loaded and which field a
 * selection is saved in. Settings live in the two-way data model, and the handlers change it
 * through changeData(), which also informs the parent. The rows, groups and venues are computed
 * from data and the loaded lists, so they follow each change without being updated by hand.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, model, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventPickersService } from '@app/events/data/event-pickers.service';
import { PlayCricketClubsService } from '@app/events/data/play-cricket-clubs.service';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import type { PageTemplate, SitePageData } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { currentSections, shownVenueIds, venueLabel } from '../data/home-page';
import { WebPagesService } from '../data/web-pages.service';

/** The settings of pages whose content the app creates, such as a calendar, a contact page or a news index. */
@Component({
  selector: 'app-configure-template',
  imports: [ionic, LoadingStateComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './configure-template.component.html',
  styles: `
    :host {
      display: grid;
      gap: var(--space-4);
    }
    h2,
    h3 {
      font: var(--kit-title);
    }
    h3 {
      margin-block-end: var(--space-2);
      font: var(--kit-small);
    }
    .venue {
      display: flex;
      align-items: center;
    }
    .venue ion-list {
      flex: 1;
      min-inline-size: 0;
    }
  `,
})
export class ConfigureTemplateComponent {
  private readonly events = inject(EventFixtureService);
  private readonly cricketClubs = inject(PlayCricketClubsService);
  /**
   * With requireSync, the signal never starts as undefined, but the observable must emit as soon
   * as it is subscribed to. Otherwise, Angular throws an error here.
   */
  private readonly currentClub = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly contactLabelService = inject(ContactLabelService);
  private readonly pickers = inject(EventPickersService);

  readonly template = input.required<PageTemplate>();
  readonly data = model.required<SitePageData>();

  /**
   * The comparisons in this class expect lower case, for example 'calendar', 'contact' or
   * 'nvplay'.
   */
  protected readonly name = computed(() => this.template().toLowerCase());
  private readonly labels = toSignal(this.contactLabelService.currentContactLabels);
  protected readonly eventKinds = ['fixtures', 'training', 'socials'] as const;
  /**
   * The teams that the person can select. The first team of each section also has the section's name, as a heading. For
   * a news index, the person selects sections instead.
   */
  protected readonly teamLabels = computed(() => {
    const labels = this.labels() ?? [];
    const isCalendar = this.name() === 'calendar';
    // A page without saved ids gives an empty set, so nothing is selected.
    const selectedIds = new Set(isCalendar ? this.data().teamIds : this.data().newsSectionIds);
    const sectionIds = new Set(currentSections(labels).map(({ contactLabelId }) => contactLabelId));
    // A deletedDate of -1 marks a label that still exists. Calendars offer the labels with
    // displayTeam, and other templates offer the current sections.
    const canBeSelected = ({ contactLabelId, displayTeam, deletedDate }: ContactLabel) =>
      deletedDate === -1 && (isCalendar ? displayTeam : sectionIds.has(contactLabelId));
    const selectableLabels = this.contactLabelService
      .flattenLabelTree(true, false, labels)
      .filter(canBeSelected);

    // Starts at 0, the value that is also used for a news index. Its rows therefore never count as
    // the first of a section and stay in one group.
    let previousSectionId = 0;
    return selectableLabels.map((label) => {
      const sectionId = isCalendar ? label.parentSectionContactLabelId : 0;
      // Compares only with the row before, so this relies on the teams of a section being next to
      // each other. The section ids 0, 7, 7, 9 give false, true, false, true.
      const isFirst = sectionId !== previousSectionId;
      previousSectionId = sectionId;
      const section = labels.find(({ contactLabelId }) => contactLabelId === sectionId);
      // The name appears on the first team only, and stays empty if the section isn't among the
      // loaded labels.
      const sectionName = isFirst && section ? section.name : '';
      return { label, isFirst, section: sectionName, status: selectedIds.has(label.contactLabelId) };
    });
  });
  /** Groups the teams by section. Teams without a section form their own group. */
  protected readonly groups = computed(() => {
    const groups: ReturnType<typeof this.teamLabels>[] = [];
    for (const row of this.teamLabels()) {
      // There is no group yet for the first row, which needn't have isFirst set. With the section
      // ids 0, 7, 7, 9, the groups get 1, 2 and 1 teams.
      const currentGroup = groups.at(-1);
      if (currentGroup && !row.isFirst) {
        currentGroup.push(row);
      } else {
        groups.push([row]);
      }
    }
    return groups;
  });

  /** All pages of the site. On Brivel's own website, the tags of these pages can be used to filter a news index. */
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  protected readonly moreTags = computed(() => {
    const isBrivelSite = this.currentClub().dravoVoucherId === Environment.brivelDravoVoucherId;
    const tags = this.pages()?.flatMap(({ data }) => data.tags ?? []) ?? [];
    // Undefined means that there is no tag filter to offer, either because it is another club's
    // site or because no page has tags.
    if (!isBrivelSite || !tags.length) return undefined;

    // Many pages can share a tag, so each title is kept once. The titles B, A, B become A, B.
    const titles = new Set(tags.map(({ tagTitle }) => tagTitle));
    return [...titles].sort();
  });
  protected readonly competitionFields = ['tabColour', 'tabSelectedColour', 'competitionIdentifier'];
  protected readonly scoreFields = ['tabColour', 'tabSelectedColour', 'nvPlayCustomerId', 'matchIds'];
  protected readonly widgets = ['Match centre', 'Scorecard', 'Match List', 'Match sstrip'];
  private readonly clubList = resource({
    // A resource doesn't call its loader while its params are undefined. This turns false into
    // undefined, so that the clubs are requested for this template only.
    params: () => this.name() === 'nvplay' || undefined,
    loader: () => firstDefinedValue(this.cricketClubs.getClubs()),
  });
  /**
   * Undefined while the list is loading, if it failed, or if this template doesn't need it.
   */
  protected readonly clubs = computed(() => (this.clubList.hasValue() ? this.clubList.value() : undefined));
  protected readonly venueList = resource({
    params: () => this.name() === 'contact' || undefined,
    loader: () => this.events.getEventFixtureAddresses(),
  });
  /**
   * The venues as displayed, in order. selectAddress() and removeAddress() start from this list,
   * so changing one row saves the whole displayed list as the page's locations.
   */
  protected readonly locations = computed(() => shownVenueIds(this.data(), this.venueList.value() || []));

  protected changeData(changes: Partial<SitePageData>): void {
    // Merges the top level only: a list in changes replaces the old list completely. The new
    // object is what makes the model notify the parent.
    this.data.update((data) => ({ ...data, ...changes }));
  }

  protected textField(field: string): string {
    const value = this.data()[field];
    // A setting that is missing or isn't text appears as an empty field.
    return typeof value === 'string' ? value : '';
  }

  protected setTextField(field: string, text: string): void {
    this.changeData({ [field]: text.trim() });
  }

  protected toggleKind(kind: (typeof this.eventKinds)[number], isOn: boolean): void {
    this.changeData({ [kind]: isOn });
  }

  protected toggleLabel(id: number, isSelected: boolean): void {
    // This also removes the ids of deleted teams.
    const selectedRows = this.teamLabels().filter(({ label, status: wasSelected }) =>
      label.contactLabelId === id ? isSelected : wasSelected,
    );
    const selectedIds = selectedRows.map(({ label }) => label.contactLabelId);
    // Must match the field that teamLabels reads for the same template, or the selection would
    // seem to vanish.
    const field = this.name() === 'calendar' ? 'teamIds' : 'newsSectionIds';
    this.changeData({ [field]: selectedIds });
  }

  /** Lets the person choose a venue. It replaces the one in the given row, or is added at the end. */
  protected async selectAddress(row?: number): Promise<void> {
    const selection = await this.pickers.selectLocation(undefined);
    if (!selection) return;

    const locations = [...this.locations()];
    // Row 0 is a valid row, so this needs ?? and not ||. With two venues, row 0 replaces the first
    // one, and no row writes to index 2, which is the end of the list.
    const changedRow = row ?? locations.length;
    locations[changedRow] = selection.venue.addressId;
    this.changeData({ locations });
    // The person may have created a new venue, so load the list again.
    this.venueList.reload();
  }

  protected removeAddress(row: number): void {
    // Removes by position, so if a venue is listed twice, the other entry stays.
    this.changeData({ locations: this.locations().filter((_, index) => index !== row) });
  }

  protected venueName(addressId: number): string {
    const venues = this.venueList.value() || [];
    const venue = venues.find((otherVenue) => otherVenue.addressId === addressId);
    // The name is empty until the venues have loaded, and for an address that isn't among them.
    return venue ? venueLabel(venue) : '';
  }
}
