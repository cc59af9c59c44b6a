/*
 * Edits a club's branding on a temporary copy and shows the result in a preview element. Each club
 * that `getTempBranding` emits goes through `updatePreview` into `tempCurrentClub`, and an effect
 * then applies its look to the preview. The first club is also kept as the starting point, both
 * for detecting changes and for merging. Saving asks for confirmation, uploads new images, merges
 * the edits into the latest branding and closes the page only if every step succeeded.
 */
import {
  Component,
  effect,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { BrandingService } from '@app/platform/data/branding.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { MobileHeaderComponent } from '@app/shared/components/mobile-header.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserActionService } from '@app/shared/data/user-action.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { lightOrDark, readableTextColour } from '@common/colours';
import { mergeChanges } from '@common/merge-changes';
import { withTimeout } from '@common/wait';
import type { Branding } from '@common/wire/club';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { BrandingColoursComponent } from '../components/branding-colours.component';
import { LogoOptionsComponent } from '../components/logo-options.component';
import { AppBrandingService, isUnsavedImage } from '../data/app-branding.service';

type Section = 'colours' | 'logo' | 'cover';

const MAX_SPINNER_MS = 5000;

/** Lets administrators change the club's branding. Members see the changes only after they are saved. */
@Component({
  selector: 'app-app-branding',
  imports: [
    ionic,
    ModalHeadComponent,
    BrandingColoursComponent,
    LogoOptionsComponent,
    MobileHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './app-branding.page.html',
  styleUrl: './app-branding.page.css',
})
export class AppBrandingComponent extends FormScreen<void> {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly appBranding = inject(AppBrandingService);
  private readonly branding = inject(BrandingService);
  private readonly loader = inject(LoaderService);

  readonly section = input<Section>('colours');
  /**
   * Starts with the section that the opener asks for. The page can then switch it freely, until
   * the input itself changes and resets it.
   */
  protected readonly shown = linkedSignal(() => this.section());
  protected readonly sections: { section: Section; label: string }[] = [
    { section: 'colours', label: 'branding.colours' },
    { section: 'logo', label: 'branding.logo' },
    { section: 'cover', label: 'branding.coverImage' },
  ];

  private readonly preview = viewChild.required<ElementRef<HTMLElement>>('preview');
  protected readonly tempCurrentClub = signal<ClubRecord | undefined>(undefined);
  protected readonly changes = signal(false);
  private initialLook = '';
  /**
   * The branding before any edits. `saveBranding` needs it as the common base, to tell this
   * person's changes from those of others.
   */
  private initialBranding?: Branding;
  /**
   * Compares the whole look on each call, so a colour that is changed and then set back no longer
   * counts as a change.
   */
  protected readonly hasChanges = () => describeLook(this.tempCurrentClub()) !== this.initialLook;

  protected readonly saving = new Task(async () => {
    let saving: Promise<boolean> | undefined;
    // Hide the spinner after some seconds, even if saving takes longer. Otherwise, `withLoader` would report an error,
    // and the person would try again although the changes are still being saved.
    const startSaving = () => {
      saving = this.save();
      return withTimeout(saving, MAX_SPINNER_MS);
    };
    await this.loader.withLoader(startSaving);
    // Waits for the real result, not for the spinner. If saving takes 8 seconds, the spinner goes
    // after 5 and the page closes after 8. If the result is false, the page stays open with the
    // edits.
    if (await saving) {
      await this.close();
    }
  });

  constructor() {
    super();
    // `takeUntilDestroyed` without an argument works only in an injection context, so this
    // subscription has to be set up in the constructor.
    this.appBranding
      .getTempBranding(true)
      .pipe(takeUntilDestroyed())
      .subscribe((club) => this.updatePreview(club));
    effect(() => {
      const club = this.tempCurrentClub();
      if (club) {
        // The cover image is stored on the club and not in its branding, so it is added here for
        // the theme.
        const look = { ...club.branding, coverImage: club.bannerImage };
        this.branding.updateTheme(look, this.preview().nativeElement);
      }
    });
  }

  protected async saveChanges(): Promise<void> {
    const isConfirmed = await this.alerts.confirm('branding.saveBranding', 'branding.saveBrandingText', 'Ok');
    if (isConfirmed) {
      await this.saving.run();
    }
  }

  private updatePreview(club: ClubRecord): void {
    const previousClub = this.tempCurrentClub();
    this.tempCurrentClub.set(club);
    this.changes.set(true);
    if (!previousClub) {
      this.initialLook = describeLook(club);
      // A deep copy, so that later edits to the club's branding object can't alter the base of the
      // merge.
      this.initialBranding = structuredClone(club.branding);
      return;
    }

    const { logo } = club.branding;
    const hasNewLogo = logo !== previousClub.branding.logo;
    const hasNewCover = club.bannerImage !== previousClub.bannerImage;
    if (hasNewLogo || hasNewCover) {
      // A new logo also becomes the group icon. If the logo was removed, or only the cover
      // changed, the icon stays as it is.
      const groupIcon = hasNewLogo && logo ? logo : club.groupIcon;
      this.tempCurrentClub.set({ ...club, groupIcon, lastEditedTimestamp: Date.now() });
    }
  }

  /**
   * Uploads new images and then saves the branding, which contains their addresses. If something fails, all changes
   * stay on the page.
   */
  private async save(): Promise<boolean> {
    const areImagesSaved = await this.uploadNewImages();
    if (!areImagesSaved) return false;
    return this.saveBranding();
  }

  private async uploadNewImages(): Promise<boolean> {
    for (const kind of ['banner', 'logo'] as const) {
      // Read again for each image, because uploading the banner takes time and the club may have
      // been replaced since then. A club from before the loop could bring back old values.
      const club = this.tempCurrentClub();
      const image = kind === 'banner' ? club?.bannerImage : club?.branding.logo;
      if (!club || !isUnsavedImage(image)) continue;

      const saved = await this.appBranding.saveImages(image, kind, club);
      if (!saved) return false;

      if (kind === 'logo') {
        this.userActions.record('hasBranding');
      }
      this.appBranding.updateTempBranding(saved);
    }
    return true;
  }

  private async saveBranding(): Promise<boolean> {
    const editedClub = this.tempCurrentClub();
    if (!editedClub) return false;

    // Another administrator may have changed the branding in the meantime. Load the latest version, to keep their
    // changes.
    const latestClub = await this.account.getLatestDravoVoucher(editedClub.club, { forceReload: true });
    if (!latestClub) return false;

    // The arguments are the base, this person's version and the latest version, so their order
    // matters. If this person changed `bgColor` and somebody else changed `highlight` meanwhile,
    // both changes are meant to survive.
    const branding = mergeChanges(this.initialBranding, editedClub.branding, latestClub.branding);
    const isSaved = await this.account.setVoucherBranding(branding);
    if (!isSaved) return false;

    this.userActions.record('doneColours');
    return true;
  }
}

/**
 * Describes how the club looks in a text, to find out whether two looks are the same. A missing text colour counts as
 * the default one.
 */
function describeLook({ branding, bannerImage }: Partial<ClubRecord> = {}): string {
  const bgColor = branding?.bgColor ?? '';
  const defaultTextColour = lightOrDark(bgColor) === 'light' ? '#000000' : '#ffffff';
  const textColor = readableTextColour(branding?.textColor, bgColor) ?? defaultTextColour;
  // Both text colours are replaced by the one that is actually readable, so a different
  // `tabBarLinks` alone doesn't count as a change.
  const visibleBranding = { ...branding, textColor, tabBarLinks: textColor };
  // Sorting makes the order of the properties irrelevant. Otherwise, the same branding with its
  // keys in another order would look edited.
  return JSON.stringify([Object.entries(visibleBranding).sort(), bannerImage]);
}
