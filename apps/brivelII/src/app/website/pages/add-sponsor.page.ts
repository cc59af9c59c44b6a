/*
 * Holds the edited sponsor in one signal, which starts as the sponsor passed in or as a blank one.
 * The logo, the link and the finish check are computed from that signal, so each edit goes through
 * changeSponsor to replace the object and mark the form as changed. Saving hands over both the
 * edited and the original sponsor, then closes the form with the result.
 */
import {
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  viewChild,
} from '@angular/core';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { CropperService } from '@app/shared/data/images/cropper.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { Sponsor } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { isValidTarget, type LinkTarget } from '../data/link-target';
import { SponsorsService } from '../data/sponsors.service';
import { uploadedImageUrl } from '../data/web-images.service';

type SponsorType = 'Headline' | 'Secondary';

/**
 * The crop size for a logo, in the ratio 4:3.
 */
const LOGO_WIDTH = 480;
const LOGO_HEIGHT = 360;

/** Edits a sponsor: the logo, the name and the link. */
@Component({
  selector: 'app-add-sponsor',
  imports: [ionic, ModalHeadComponent, AdvanceSelectOptionComponent, DndDirective, TranslatePipe],
  templateUrl: './add-sponsor.page.html',
  styleUrl: './add-sponsor.page.css',
})
export class AddSponsorComponent extends FormScreen<Sponsor> {
  private readonly clubs = inject(ClubService);
  private readonly cropper = inject(CropperService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly sponsors = inject(SponsorsService);
  /**
   * Read once, when the form is created, so that submitDetails can compare it with the current
   * club. It has to stay below the clubs field, because field initialisers run in order.
   */
  private readonly clubWhenOpened = this.clubs.getCurrentClub().club;

  readonly sponsorData = input<Sponsor>();
  readonly sponsorType = input.required<SponsorType>();
  /** True if opened from Vimbly, which only needs the logo and the name. */
  readonly fromVimbly = input(false);

  private readonly fileField = viewChild.required<ElementRef<HTMLInputElement>>('files');
  /**
   * A type added to SponsorType must be added here too, as the compiler doesn't report a missing
   * entry.
   */
  protected readonly sponsorTypes: SponsorType[] = ['Headline', 'Secondary'];
  protected readonly hasChanges = signal(false);
  /**
   * Starts again from the inputs if they change, which drops unsaved edits. The sponsorType input
   * only counts for a new sponsor, as an existing one brings its own type.
   */
  protected readonly sponsorDetails = linkedSignal<Sponsor>(
    () =>
      this.sponsorData() ?? {
        uuid: crypto.randomUUID(),
        sponsorType: this.sponsorType(),
        sponsorName: '',
        sponsorImage: '',
        includeInEmail: true,
      },
  );
  protected readonly logoUrl = computed(() => toSafeImageUrl(this.sponsorDetails().sponsorImage));
  /**
   * A sponsor without a link gives an empty page and false, so isValidTarget gets a complete
   * target.
   */
  protected readonly linkTarget = computed((): LinkTarget => {
    const { targetPage = '', externalDestination = false } = this.sponsorDetails();
    return { page: targetPage, externalDestination, pageData: null };
  });
  /**
   * A name of only spaces doesn't count: '  ' is trimmed to '' and blocks finishing, even with a
   * logo and a valid link.
   */
  protected readonly canFinish = computed(() => {
    const { sponsorName, sponsorImage } = this.sponsorDetails();
    return this.hasChanges() && !!sponsorName.trim() && !!sponsorImage && isValidTarget(this.linkTarget());
  });

  protected changeSponsor(changes: Partial<Sponsor>): void {
    // Makes a new object, because a signal doesn't notify its readers if the same object is
    // changed in place.
    this.sponsorDetails.update((sponsor) => ({ ...sponsor, ...changes }));
    this.hasChanges.set(true);
  }

  protected setLinkTarget({ page, externalDestination }: LinkTarget): void {
    this.changeSponsor({ targetPage: page, externalDestination });
  }

  protected async chooseLogo(droppedFiles?: FileList): Promise<void> {
    const { dravoVoucherId } = this.clubs.getCurrentClub();
    const files = droppedFiles ? { files: droppedFiles } : this.fileField();
    const croppedImage = await this.cropper.chooseAndCropPicture(files, {
      id: dravoVoucherId,
      title: 'website.sponsorPage.logo',
      width: LOGO_WIDTH,
      height: LOGO_HEIGHT,
      whose: 'qsiteSponsorLogo',
    });
    // Without a new picture, the current logo stays, also when the answer is 'removeImage'.
    if (!croppedImage || croppedImage === 'removeImage') return;

    const sponsorImage = uploadedImageUrl(croppedImage.data);
    if (sponsorImage) {
      this.changeSponsor({ sponsorImage });
    }
  }

  protected explainSponsorName(tap: Event): void {
    void this.moreInfo.moreInfo(tap, {
      heading: 'website.sponsorPage.name',
      message: 'website.sponsorPage.nameMore',
    });
  }

  /** Saves the sponsor. If this fails, the form stays open. */
  protected readonly submitDetails = new Task(async () => {
    const hasSwitchedClubs = this.clubs.getCurrentClub().club !== this.clubWhenOpened;
    // Don't save the sponsor if the person has switched to another club, for example by tapping a notification.
    if (hasSwitchedClubs) {
      await this.close();
      return;
    }

    const sponsor = this.sponsorDetails();
    // The second argument is the sponsor as it was passed in, or undefined for a new one.
    const isSaved = await this.sponsors.saveSponsor(sponsor, this.sponsorData());
    if (isSaved) {
      await this.close(sponsor);
    }
  });
}
