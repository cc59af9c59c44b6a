/*
 * Lets the user choose which of the club's sponsors appear on a post. The club's list is loaded
 * once at the start into `clubSponsors`, while the choice itself lives in the post's data and is
 * read back through `chosenSponsors`. Computed values join the two into the rows of the picker.
 * User actions write with `update`, so what is shown follows from the post and no second copy of
 * the choice has to be kept in step.
 */
import { Component, computed, inject, type OnInit, signal } from '@angular/core';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { RightsService } from '@app/session/data/rights.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { addSponsor } from '@app/website/website.screens';
import type { Loadable } from '@common/loadable';
import type { VimblySponsor } from '@common/wire/vimbly';
import type { SponsorList } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { canRotateSponsors, sponsorPlacementOf, VimblySectionScreen } from '../data/sections';
import { VimblyPlayerVisService } from '../data/vimbly-player-vis.service';
import { SectionFrameComponent } from './section-frame.component';

/** The maximum number of sponsors on a post. */
const MAX_SPONSORS = 5;

/** The section of the builder for the sponsors on a post. */
@Component({
  selector: 'app-vimbly-sponsors',
  imports: [ionic, LoadingStateComponent, SectionFrameComponent, TranslatePipe],
  templateUrl: './vimbly-sponsors.component.html',
  styleUrls: ['./sections.css', './vimbly-sponsors.component.css'],
})
export class VimblySponsorsComponent extends VimblySectionScreen<'Sponsors'> implements OnInit {
  private readonly rights = inject(RightsService).rights;
  private readonly sponsors = inject(SponsorsService);
  private readonly modals = inject(ModalService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);

  /** The club's sponsors also appear on its website, so only editors of the website can add one. */
  protected readonly canAddSponsor = computed(() => this.rights().canEditWebsite);
  protected readonly image = toSafeImageUrl;
  /**
   * Undefined while loading, and false if loading gave no list. Otherwise it holds the club's
   * sponsors.
   */
  protected readonly clubSponsors = signal<Loadable<SponsorList>>(undefined);
  /**
   * Turns the false of a failed load into undefined, so that the code below has a single case for
   * "no list".
   */
  private readonly loadedSponsors = computed(() => this.clubSponsors() || undefined);
  /**
   * Stays false while loading and after a failed load, because an unknown list must not be
   * reported as an empty one.
   */
  protected readonly noSponsors = computed(() => {
    const clubSponsors = this.loadedSponsors();
    if (!clubSponsors) return false;
    const hasClubSponsors = clubSponsors.headline.length > 0 || clubSponsors.secondary.length > 0;
    // A sponsor that the club has removed may still be on the post. Then show the list, so that people can remove it
    // there.
    return !hasClubSponsors && !this.chosenSponsors().length;
  });
  protected readonly sponsorPickerSection = signal<'Headline' | 'Secondary'>('Headline');
  /** The club's sponsors of the selected kind, followed by sponsors on the post that the club has removed. */
  protected readonly allSponsor = computed(() => {
    // Without a loaded list both kinds are empty, and the rows are then just the sponsors chosen
    // on the post.
    const { headline = [], secondary = [] } = this.loadedSponsors() ?? {};
    const chosenSponsors = this.chosenSponsors();
    // Uses the ids of both kinds, or a chosen secondary sponsor would count as removed while
    // headline sponsors are shown. With headline A, secondary B, and B and X chosen, the headline
    // rows are A unchecked and X checked.
    const clubSponsorIds = new Set([...headline, ...secondary].map(({ uuid }) => uuid));
    const removedSponsors = chosenSponsors.filter(({ uuid }) => !clubSponsorIds.has(uuid));
    const sponsorsOfKind = this.sponsorPickerSection() === 'Headline' ? headline : secondary;
    return [...sponsorsOfKind, ...removedSponsors].map((sponsor) => ({
      ...sponsor,
      checked: chosenSponsors.some(({ uuid }) => uuid === sponsor.uuid),
    }));
  });
  protected readonly placement = computed(() => sponsorPlacementOf(this.post()));
  protected readonly canRotate = computed(() => canRotateSponsors(this.post()));
  protected readonly chosenSponsors = computed(() => this.data().sponsorsList ?? []);
  /**
   * Also true for a stored list that is longer than the maximum.
   */
  protected readonly isFull = computed(() => this.chosenSponsors().length >= MAX_SPONSORS);

  ngOnInit(): void {
    void this.loadSponsors();
  }

  /**
   * Goes back to the loading state first, then stores the list or false.
   */
  protected async loadSponsors(): Promise<void> {
    this.clubSponsors.set(undefined);
    const sponsors = await this.sponsors.getCachedSponsors(this.currentClub());
    this.clubSponsors.set(sponsors ?? false);
    // False if there is no list at all. With 0 headline and 2 secondary sponsors it is true, and
    // the picker then starts on the kind that has entries.
    const hasOnlySecondary = !sponsors?.headline.length && !!sponsors?.secondary.length;
    if (hasOnlySecondary) {
      this.sponsorPickerSection.set('Secondary');
    }
  }

  /** Turns the sponsors on or off. If none are chosen yet, the first ones are selected. */
  protected toggleSponsors(showSponsors: boolean): void {
    // With an existing choice, or when turning off, only the flag changes. The choice therefore
    // survives being turned off and on again.
    if (!showSponsors || this.chosenSponsors().length) {
      this.update({ showSponsors });
      return;
    }
    const { headline = [], secondary = [] } = this.loadedSponsors() ?? {};
    // Takes one kind only, without mixing. Of 7 headline sponsors the first 5 are chosen, and with
    // none the secondary ones are used in the same way.
    const mainSponsors = headline.length ? headline : secondary;
    const sponsorsList = mainSponsors.slice(0, MAX_SPONSORS).map(toPostSponsor);
    this.update({ showSponsors, sponsorsList });
  }

  protected setSponorPlacement(sponsorPlacement: 'Static' | 'Roller'): void {
    this.update({ sponsorPlacement });
  }

  /**
   * Compares by uuid, because the rows of the picker are copies and not the objects stored on the
   * post. With A and B chosen, toggling A leaves B, and toggling C gives A, B, C. The maximum
   * isn't checked here, so callers must look at `isFull` before adding.
   */
  protected toggleSelected(sponsor: VimblySponsor): void {
    const chosenSponsors = this.chosenSponsors();
    const otherSponsors = chosenSponsors.filter(({ uuid }) => uuid !== sponsor.uuid);
    const wasSelected = otherSponsors.length < chosenSponsors.length;
    const sponsorsList = wasSelected ? otherSponsors : [...otherSponsors, toPostSponsor(sponsor)];
    this.update({ sponsorsList });
  }

  /** Adds a sponsor to the club, and selects it for the post. */
  protected async addEditSponsors(): Promise<void> {
    // Read before the dialog opens, so that the new sponsor goes into the list of the kind it was
    // created for.
    const sponsorType = this.sponsorPickerSection();
    const inputs = { sponsorType, fromVimbly: true };
    const newSponsor = await this.previewVisibility.whileHidden(() => this.modals.open(addSponsor, inputs));
    if (!newSponsor) return;

    const listName = sponsorType === 'Headline' ? 'headline' : 'secondary';
    // Builds new objects, because a signal doesn't notify its readers when its value is changed in
    // place. If no list is loaded, undefined or false stays as it is.
    this.clubSponsors.update(
      (sponsors) => sponsors && { ...sponsors, [listName]: [...sponsors[listName], newSponsor] },
    );
    // On a full post the sponsor is still added to the club's list, but isn't selected.
    if (!this.isFull()) {
      this.toggleSelected(newSponsor);
    }
    if (!this.data().showSponsors) {
      this.update({ showSponsors: true });
    }
  }
}

/**
 * Copies just the stored fields, so that `checked` from the picker's rows doesn't end up in the
 * post.
 */
const toPostSponsor = ({ uuid, sponsorName, sponsorImage }: VimblySponsor) => ({
  uuid,
  sponsorName,
  sponsorImage,
});
