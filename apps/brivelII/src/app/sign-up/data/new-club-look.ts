import { signal } from '@angular/core';
import { brandPresets, isStockImage } from '@common/branding';
import type { Branding } from '@common/wire/club';
import type { ClubRecord } from '@common/wire/session';
import { appPalette, standardLogoForColour } from './new-club';

/** Whether the club still has the grey colours that every new club gets. */
const hasDefaultColours = ({ bgColor }: Branding) => bgColor === brandPresets[0]?.bgColor;

/** The colours, logo, website and social networks of a new club. */
export class NewClubLook {
  readonly branding = signal<Branding>({});
  /** Where the colours come from: an index in `palettes`, or a special number for the website or the shirt. */
  readonly selectedPalette = signal(-1);
  readonly brandingUpdated = signal(false);
  readonly websiteDomain = signal('');
  readonly twitter = signal('');
  readonly instagram = signal('');

  setColours({ bgColor, textColor, highlight, tabBarLinks }: Branding, selectedPalette: number): void {
    this.branding.set({ bgColor, textColor, highlight, tabBarLinks: tabBarLinks ?? textColor });
    this.selectedPalette.set(selectedPalette);
    this.brandingUpdated.set(true);
  }

  /** Fills in what the club already has. */
  useSettingsOfClub({ branding, socialHandles }: ClubRecord): void {
    if (!hasDefaultColours(branding)) {
      this.branding.set(branding);
    }
    this.twitter.set(socialHandles?.twitter ?? '');
    this.instagram.set(socialHandles?.instagram ?? '');
  }

  /** Returns what has to be saved when the person has chosen the colours. */
  createChanges(club: ClubRecord): Partial<ClubRecord> {
    const logo = this.logoMatchingColour(club, this.branding().bgColor);
    const changes: Partial<ClubRecord> = {
      branding: { ...club.branding, ...this.branding(), logo },
      socialHandles: this.editedSocialHandles(club),
    };
    if (this.websiteDomain()) {
      changes.websiteDomain = this.websiteDomain();
    }
    return changes;
  }

  /**
   * Returns what has to be saved if the person postpones the choice of the colours. If the club is still grey, it gets
   * the colours of the preview.
   */
  createChangesWithoutChoice(club: ClubRecord): Partial<ClubRecord> {
    const changes: Partial<ClubRecord> = {};
    if (hasDefaultColours(club.branding)) {
      changes.branding = this.brandingOfPreview(club);
    }
    if (this.hasEditedSocialHandles(club)) {
      changes.socialHandles = this.editedSocialHandles(club);
    }
    if (this.websiteDomain()) {
      changes.websiteDomain = this.websiteDomain();
    }
    return changes;
  }

  /** The club's own logo, or if it has none, a standard logo that matches the colours. */
  private logoMatchingColour({ branding, sportCodeId }: ClubRecord, bgColor = ''): string | undefined {
    return isStockImage(branding.logo) ? standardLogoForColour(bgColor, sportCodeId) : branding.logo;
  }

  private editedSocialHandles({ socialHandles }: ClubRecord) {
    return { ...socialHandles, twitter: this.twitter().trim(), instagram: this.instagram().trim() };
  }

  private hasEditedSocialHandles(club: ClubRecord): boolean {
    const { twitter = '', instagram = '' } = club.socialHandles ?? {};
    const edited = this.editedSocialHandles(club);
    return edited.twitter !== twitter || edited.instagram !== instagram;
  }

  /** The chosen colours. The app's own colours replace those that are missing. */
  private brandingOfPreview(club: ClubRecord): Branding {
    const { bgColor = appPalette.primary, highlight = appPalette.secondary } = this.branding();
    const { textColor = appPalette.primaryContrast, tabBarLinks = textColor } = this.branding();
    const logo = this.logoMatchingColour(club, bgColor);
    return { ...club.branding, bgColor, highlight, textColor, tabBarLinks, logo };
  }
}
