/*
 * Lets a person choose the colours of a new club and check its Twitter handle. Colours come from a
 * fixed palette, a scan of the kit or the club's website, and all three ways end in
 * `look.setColours`, together with a number that records the source. Nothing is saved until
 * `saveAndContinue`, because the choices are first collected in `creation.look`. The scan and the
 * website dialog need a current club and do nothing without one.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import { ColourScanService } from '@app/shared/data/colour-scan.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { twitterSearch } from '@app/shared/shared.screens';
import type { TwitterProfile } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubCreation, SignUpStep } from '../data/club-creation.service';
import { palettes } from '../data/new-club';
import { NewClubStepComponent } from './new-club-step.component';

/** The values of `selectedPalette` for colours that aren't from one of the palettes. */
const COLOURS_FROM_WEBSITE = 10;
/**
 * `selectedPalette` holds either a palette's index or one of these two values. The list of
 * palettes must therefore stay too short to reach index 10.
 */
const COLOURS_FROM_KIT = 11;
/**
 * The keys are listed with undefined on purpose. When this is spread over the branding it
 * overwrites the old colours, which an empty object wouldn't do.
 */
const NO_COLOURS = { bgColor: undefined, textColor: undefined, highlight: undefined };

/** The step for the club's colours and its names on social networks. */
@Component({
  selector: 'app-customise-club',
  imports: [ionic, FormsModule, NewClubStepComponent, ShirtComponent, TranslatePipe],
  templateUrl: './customise-club.component.html',
  styleUrl: './customise-club.component.css',
})
export class CustomiseClubComponent {
  protected readonly creation = inject(ClubCreation);
  private readonly alerts = inject(AlertsService);
  private readonly colourScanService = inject(ColourScanService);
  private readonly modals = inject(ModalService);
  private readonly account = inject(UserAccountService);

  readonly hasBack = input(false);
  readonly back = output<void>();

  protected readonly palettes = palettes;
  /**
   * Tells whether the browser offers this interface at all. There may still be no camera, or no
   * permission to use it.
   */
  protected readonly canScan = 'mediaDevices' in navigator;
  protected readonly isFromWebsite = computed(
    () => this.creation.look.selectedPalette() === COLOURS_FROM_WEBSITE,
  );
  protected readonly isFromKit = computed(() => this.creation.look.selectedPalette() === COLOURS_FROM_KIT);
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });

  protected choosePalette(index: number): void {
    const palette = palettes[index];
    // An index without a palette leaves the colours as they are.
    if (!palette) return;

    const { primary: bgColor, primaryContrast: textColor, secondary: highlight } = palette;
    this.creation.look.setColours({ bgColor, textColor, highlight }, index);
  }

  protected async scanKit(): Promise<void> {
    const club = this.creation.currentClub();
    if (!club) return;

    // Colours chosen in this step take precedence over those stored with the club.
    const currentBranding = { ...club.branding, ...this.creation.look.branding() };
    const scannedColours = await this.colourScanService.go(currentBranding, 'bgColor');
    if (scannedColours) {
      // A scan sets the links in the tab bar to the same colour as the text.
      const tabBarLinks = scannedColours.textColor;
      this.creation.look.setColours({ ...scannedColours, tabBarLinks }, COLOURS_FROM_KIT);
    }
  }

  /** Asks for the club's website, and lets the person choose from the colours of this website. */
  protected async choosePaletteAdvanced(): Promise<void> {
    const club = this.creation.currentClub();
    if (!club) return;

    // A website entered earlier in this step comes before the one stored with the club.
    const previousWebsite = this.creation.look.websiteDomain() || club.websiteDomain;
    const enteredWebsite = await this.askForWebsite(previousWebsite);
    // Undefined ends the method, whereas an empty answer goes on with the previous website.
    if (enteredWebsite === undefined) return;

    if (enteredWebsite) {
      this.creation.look.websiteDomain.set(enteredWebsite);
    }
    const isSameWebsite = !enteredWebsite || enteredWebsite === previousWebsite;
    // The current colours are kept only if they came from a website and this website is still the
    // same. After a palette or a kit scan, or with a different website, the dialog starts without
    // colours.
    const keepsColours = this.isFromWebsite() && isSameWebsite;
    // A new club has grey colours at first. They are removed here, so that the dialog suggests those of the website.
    const initialColours = keepsColours ? this.creation.look.branding() : NO_COLOURS;
    // A copy for the dialog, so the club itself keeps its branding. The website is read again
    // here, because it may have just been set.
    const currentClub = {
      ...club,
      branding: { ...club.branding, ...initialColours },
      websiteDomain: this.creation.look.websiteDomain() || club.websiteDomain,
    };
    const { brandingColours } = await import('@app/settings/settings.screens');
    const chosenColours = await this.modals.open(brandingColours, { currentClub, onBoarding: true });
    // If the dialog gives no colours, the old ones stay, but a newly entered website has already
    // been stored.
    if (chosenColours) {
      this.creation.look.setColours(chosenColours, COLOURS_FROM_WEBSITE);
    }
  }

  private askForWebsite(previousWebsite: string | undefined): Promise<string | undefined> {
    return this.alerts.prompt(
      'signUp.club.website',
      'signUp.club.websiteHelp',
      { type: 'url', value: previousWebsite, placeholder: 'https://www.saltmarsh.example' },
      'continueButton',
    );
  }

  /** Checks whether the Twitter handle exists. If not, it offers similar ones. */
  protected async searchTwitter(): Promise<void> {
    const handle = withoutAtSign(this.creation.look.twitter().trim());
    if (!handle) return;

    // A failed search ends quietly, because the handle may well exist. Only a successful search
    // with an empty list shows the message below.
    const similarUsers = await this.account.searchTwitter(handle).catch(() => undefined);
    if (!similarUsers) return;

    if (!similarUsers.length) {
      void this.alerts.showMessage('twitter.tryAgain', 'twitter.noUsers');
      return;
    }
    // The search also returns similar names, so a result alone doesn't prove that the handle
    // exists. If one matches, the text in the field stays as it was typed.
    const exists = similarUsers.some(({ screenName }) => isSameHandle(screenName, handle));
    if (!exists) {
      await this.offerSimilarHandles(similarUsers);
    }
  }

  private async offerSimilarHandles(twitterUsers: TwitterProfile[]): Promise<void> {
    const wantsToChoose = await this.alerts.confirm(
      'clubTools.details.handleNotRecognised',
      'clubTools.details.isChooseOne',
      'twitter.choose',
    );
    if (!wantsToChoose) return;

    const chosenUser = await this.modals.open(twitterSearch, { twitterUsers });
    if (chosenUser?.screenName) {
      this.creation.look.twitter.set(chosenUser.screenName.value);
    }
  }

  protected saveAndContinue(): void {
    // Not awaited, so the click handler returns at once.
    void this.creation.saveAndOpenStep(SignUpStep.Payments);
  }

  protected postpone(): void {
    // Not awaited either, so the next step opens without waiting for it.
    void this.creation.customiseLater();
    const cameForFreeDrills = !!this.creation.campaign.freeFolderCode;
    if (cameForFreeDrills) {
      // These people aren't asked to set up payments.
      void this.creation.finish();
    } else {
      void this.creation.openStep(SignUpStep.Payments);
    }
  }
}

/** Compares two handles without regard to capital letters and the "@". */
const isSameHandle = (handle: string, otherHandle: string) =>
  withoutAtSign(handle).toLowerCase() === withoutAtSign(otherHandle).toLowerCase();

function withoutAtSign(handle: string): string {
  return handle.replace('@', '');
}
