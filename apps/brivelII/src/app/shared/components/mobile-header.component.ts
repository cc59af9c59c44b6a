import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  output,
  viewChild,
} from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { isStockImage } from '@common/branding';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonButton, IonIcon } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { syncOutline } from 'ionicons/icons';
import { ClubCrestComponent } from './club-crest.component';
import { ProfileMenuButtonComponent } from './profile-menu-button.component';

/** The club's own band: cover, logo and name as its branding asks. Tools of the page around it go inside. */
@Component({
  selector: 'app-mobile-header',
  imports: [ClubCrestComponent, IonButton, IonIcon, ProfileMenuButtonComponent, TranslatePipe],
  templateUrl: './mobile-header.component.html',
  styleUrl: './mobile-header.component.css',
})
export class MobileHeaderComponent {
  private readonly loader = inject(LoaderService);

  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input<CurrentUser>();
  readonly showRefresh = input(false);
  /** Only to look at: without the way into the menu. */
  readonly previewOnly = input(false);
  readonly doRefresh = output<true>();

  private readonly name = viewChild<ElementRef<HTMLElement>>('name');

  protected readonly branding = computed(() => this.currentClub().branding ?? {});
  protected readonly getCoverImage = computed(() => {
    const { bannerImage } = this.currentClub();
    const shown = this.branding().bannerImageVisible !== false && bannerImage && !isStockImage(bannerImage);
    return shown ? `url(${JSON.stringify(bannerImage)})` : '';
  });

  constructor() {
    addIcons({ syncOutline });
    // A name of more than two lines is set smaller, whatever the width.
    afterRenderEffect(() => {
      this.currentClub();
      const element = this.name()?.nativeElement;
      if (!element) return;
      element.classList.remove('longName');
      const lines = element.scrollHeight / parseFloat(getComputedStyle(element).lineHeight);
      element.classList.toggle('longName', lines > 2.5 || element.scrollWidth > element.clientWidth);
    });
  }

  protected async refresh(): Promise<void> {
    this.doRefresh.emit(true);
    const moment = () => new Promise((over) => setTimeout(over, 1500));
    await this.loader.withLoader(moment, undefined, { message: 'Sync upcoming events & newsfeed ...' });
  }
}
