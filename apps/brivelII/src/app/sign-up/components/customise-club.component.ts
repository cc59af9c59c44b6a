import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ColourScanService } from '@app/settings/data/colour-scan.service';
import { brandingColours } from '@app/settings/settings.screens';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { twitterSearch } from '@app/shared/shared.screens';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubCreation } from '../data/club-creation.service';
import { palettes } from '../data/new-club';
import { NewClubStepComponent } from './new-club-step.component';

const fromWebsite = 10;
const fromKit = 11;
const noColours = { bgColor: undefined, textColor: undefined, highlight: undefined };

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
  protected readonly canScan = 'mediaDevices' in navigator;
  protected readonly isFromWebsite = computed(() => this.creation.selectedPalette() === fromWebsite);
  protected readonly isFromKit = computed(() => this.creation.selectedPalette() === fromKit);
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });

  protected choosePalette(index: number): void {
    const colours = palettes[index];
    if (!colours) return;
    const { primary, primaryContrast, secondary } = colours;
    this.creation.setColours({ bgColor: primary, textColor: primaryContrast, highlight: secondary }, index);
  }

  protected async scanKit(): Promise<void> {
    const club = this.creation.currentClub();
    if (!club) return;
    const branding = { ...club.branding, ...this.creation.branding() };
    const colours = await this.colourScanService.go(branding, 'bgColor');
    if (colours) {
      this.creation.setColours({ ...colours, tabBarLinks: colours.textColor }, fromKit);
    }
  }

  protected async choosePaletteAdvanced(): Promise<void> {
    const club = this.creation.currentClub();
    if (!club) return;

    const value = this.creation.websiteDomain() || club.websiteDomain;
    const field = { type: 'url', value, placeholder: 'https://www.saltmarsh.example' } as const;
    const website = await this.alerts.prompt(
      'signUp.club.website',
      'signUp.club.websiteHelp',
      field,
      'continueButton',
    );
    if (website === undefined) return;

    if (website) {
      this.creation.websiteDomain.set(website);
    }
    // If the person enters the same website again, keep the colours that they have chosen before.
    const isKept = this.isFromWebsite() && (!website || website === value);
    // Every new club is grey. Without these colours, the dialog suggests those of the website.
    const branding = { ...club.branding, ...(isKept ? this.creation.branding() : noColours) };
    const currentClub = {
      ...club,
      branding,
      websiteDomain: this.creation.websiteDomain() || club.websiteDomain,
    };
    const colours = await this.modals.open(brandingColours, { currentClub, onBoarding: true });
    if (colours) {
      this.creation.setColours(colours, fromWebsite);
    }
  }

  /** Checks whether the Twitter handle exists. If not, it offers similar ones. */
  protected async searchTwitter(): Promise<void> {
    const handle = rmAt(this.creation.twitter().trim());
    if (!handle) return;

    const users = await this.account.searchTwitter(handle).catch(() => undefined);
    if (!users) return;
    if (!users.length) return void this.alerts.showMessage('twitter.tryAgain', 'twitter.noUsers');
    if (users.some(({ screenName }) => isSame(screenName, handle))) return;

    const isChosen = await this.alerts.confirm(
      'clubTools.details.handleNotRecognised',
      'clubTools.details.isChooseOne',
      'twitter.choose',
    );
    const chosen = isChosen && (await this.modals.open(twitterSearch, { twitterUsers: users }));
    if (chosen && chosen.screenName) {
      this.creation.twitter.set(chosen.screenName.value);
    }
  }

  protected saveAndContinue(): void {
    void this.creation.stepChange.run(7, true);
  }

  protected postpone(): void {
    void this.creation.customiseLater();
    if (this.creation.campaign.freeFolderCode) {
      void this.creation.finish();
    } else {
      void this.creation.stepChange.run(7, false);
    }
  }
}

/** Compares two handles without regard to capital letters and the "@". */
const isSame = (one: string, other: string) => rmAt(one).toLowerCase() === other.toLowerCase();

function rmAt(handle: string): string {
  return handle.replace('@', '');
}
