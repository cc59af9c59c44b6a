/*
 * Keeps an editable copy of a club and derives the colour fields, the warnings and the chat
 * preview from its branding. Ready-made pairs, the camera, the palette and the website all end in
 * `changeColours`, which replaces the copy, so the derived signals follow. For the current club,
 * each change also goes to the branding service at once. For a new club, the changes stay in this
 * component until `done` closes the modal with them.
 */
import { NgComponentOutlet, NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  signal,
  type Type,
  untracked,
  viewChild,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import type { BrandColour } from '@app/shared/data/colour-scan.service';
import { ColourScanService } from '@app/shared/data/colour-scan.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { palettes as swatches } from '@app/sign-up/data/new-club';
import { contrastRatio, isColourful } from '@common/colours';
import type { Branding } from '@common/wire/club';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { of, startWith, switchMap } from 'rxjs';
import { AppBrandingService } from '../data/app-branding.service';
import { previewChat } from '../data/preview-chat';
import { colourPalette } from '../settings.screens';

/**
 * These keys also define what counts as a chosen colour in `hasChosenColours`. Adding one here
 * changes when a new club gets the colours of its website.
 */
const squares: { key: BrandColour; label: string }[] = [
  { key: 'bgColor', label: 'branding.primary' },
  { key: 'textColor', label: 'branding.contrast' },
  { key: 'highlight', label: 'branding.secondary' },
  { key: 'highlightContrast', label: 'branding.contrast' },
];
/** The minimum contrast between text and background, so that people can read the text even outdoors. */
const MIN_CONTRAST = 4.5;

/** Lets administrators choose the club's colours from ready-made ones, from its kit or website, or freely. */
@Component({
  selector: 'app-colours',
  imports: [
    ionic,
    ModalHeadComponent,
    ColorPickerComponent,
    FormsModule,
    NgComponentOutlet,
    NgTemplateOutlet,
    ShirtComponent,
    TranslatePipe,
  ],
  templateUrl: './branding-colours.component.html',
  styleUrl: './branding-colours.component.css',
})
export class BrandingColoursComponent extends ModalScreen<Branding> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly appBranding = inject(AppBrandingService);
  private readonly colourScanService = inject(ColourScanService);
  private readonly modals = inject(ModalService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly generalUtils = inject(GeneralUtilsService);

  /** Whether somebody is choosing the colours of a new club. The component is then open in its own modal. */
  readonly onBoarding = input(false);
  readonly currentClub = input<ClubRecord>();

  /**
   * Gives the DOM element instead of the component, because `pickColor` has to find the button
   * inside it.
   */
  private readonly colourPicker = viewChild('picker', { read: ElementRef<HTMLElement> });

  protected readonly swatches = swatches;
  protected readonly squares = squares;
  private readonly editedClub = toSignal(this.appBranding.getTempBranding());
  /**
   * The club from the input takes precedence over the one from the branding service. Local changes
   * last until one of these sources delivers another club, which then replaces the copy.
   */
  protected readonly club = linkedSignal(() => this.currentClub() ?? this.editedClub());
  protected readonly branding = computed(() => this.club()?.branding ?? {});
  protected readonly section = linkedSignal((): 'basic' | 'advanced' =>
    this.onBoarding() ? 'advanced' : 'basic',
  );
  protected readonly selectedColour = signal<BrandColour | ''>('');
  protected readonly currentColour = computed(() => this.colourOf(this.selectedColour() || 'bgColor'));
  protected readonly scanDone = signal(false);
  /**
   * Branded chats are on unless the setting is exactly false, so a club without this setting has
   * them.
   */
  protected readonly brandedChat = computed(() => this.branding().brandedChat !== false);
  /**
   * Both colours must match exactly. If no ready-made pair fits, the result is -1 and none is
   * active.
   */
  protected readonly activeSwatch = computed(() =>
    swatches.findIndex(
      ({ primary, secondary }) =>
        primary === this.branding().bgColor && secondary === this.branding().highlight,
    ),
  );
  /**
   * Without a text colour there is nothing to warn about. A contrast of 4.4 gives a warning, one
   * of exactly 4.5 doesn't.
   */
  protected readonly isHardToRead = computed(() => {
    const { bgColor = '', textColor } = this.branding();
    return !!textColor && contrastRatio(textColor, bgColor) < MIN_CONTRAST;
  });

  /**
   * The address of the club's website, from which the suggested colours are read. Empty if the club has none, and on the
   * tab without suggestions.
   */
  private readonly websiteAddress = computed(() => {
    const domain = this.section() === 'advanced' ? this.club()?.websiteDomain : '';
    if (!domain || domain === 'null') return '';
    return domain.includes('http') ? domain : `http://${domain}`;
  });
  /** The colours of the website, or undefined while they are loading. */
  protected readonly sitePalette = toSignal(
    toObservable(this.websiteAddress).pipe(
      switchMap((address) =>
        address ? this.appBranding.getPaletteFromWebsite(address).pipe(startWith(undefined)) : of([]),
      ),
    ),
    { initialValue: [] },
  );

  /** The component for a chat message, which is loaded from the area for chats. */
  protected readonly chatMessage = signal<Type<unknown> | undefined>(undefined);
  private readonly sampleChat = previewChat(
    this.account.getCurrentUser(),
    this.account.clubService.SUPPORT_USER,
  );
  protected readonly preview = computed(() => ({
    ...this.sampleChat,
    branding: this.brandedChat() ? this.branding() : '',
  }));

  /**
   * Looks only at the four squares. A club that has just switched its branded chats on or off
   * still counts as one without chosen colours.
   */
  private readonly hasChosenColours = computed(() => squares.some(({ key }) => this.branding()[key]));
  /**
   * Whether the colours of a new club's website are still loading. The club gets them automatically, unless somebody
   * has already chosen others.
   */
  protected readonly isLoadingSiteColours = computed(() => !this.hasChosenColours() && !this.sitePalette());
  /**
   * An empty list is truthy, so `!!this.sitePalette()` means that loading has ended, not that
   * colours were found. If the site has usable colours, `useSiteColours` applies them and this
   * becomes false again.
   */
  protected readonly isSiteWithoutColours = computed(
    () => this.onBoarding() && !!this.websiteAddress() && !this.hasChosenColours() && !!this.sitePalette(),
  );

  constructor() {
    super();
    // The effect runs again when the palette arrives, since it is usually still loading at the
    // first run.
    effect(() => this.useSiteColours());
    // The chat component is imported only here, at run time, so this component can open before it
    // has loaded. Until then `chatMessage` is undefined.
    void import('@app/chats/components/chat-message.component').then((m) =>
      this.chatMessage.set(m.ChatMessageComponent),
    );
  }

  /** Gives a new club the colours of its website, unless somebody has already chosen others. */
  private useSiteColours(): void {
    const siteColours = this.sitePalette() ?? [];
    // The first two colourful entries become the main and the second colour. With only one such
    // entry, `highlight` is undefined; with none, nothing changes.
    const [bgColor, highlight] = siteColours.filter(isColourful);
    if (!bgColor || !this.onBoarding() || this.hasChosenColours()) return;

    // White text is preferred. A background with a contrast of 7 to white gets white text, one
    // with a contrast of 3 gets black.
    const isWhiteReadable = contrastRatio('#ffffff', bgColor) >= MIN_CONTRAST;
    const textColor = isWhiteReadable ? '#ffffff' : '#000000';
    // `changeColours` reads the club and also sets it. Untracked, its reads don't become
    // dependencies of the effect that calls it.
    untracked(() => this.changeColours({ bgColor, textColor, highlight, tabBarLinks: textColor }));
  }

  /**
   * Closes with undefined if none of the four colours is set, so the caller can tell this from a
   * real choice.
   */
  protected done(): void {
    const chosenBranding = this.hasChosenColours() ? this.branding() : undefined;
    void this.close(chosenBranding);
  }

  protected colourOf(key: BrandColour): string {
    return this.branding()[key] ?? '#ffffff';
  }

  protected swatchClick(index: number): void {
    const swatch = swatches[index];
    if (!swatch) return;

    const { primary: bgColor, primaryContrast: textColor, secondary: highlight } = swatch;
    this.changeColours({ bgColor, textColor, tabBarLinks: textColor, highlight });
  }

  /** Lets the person choose colours with the camera, beginning with this one. */
  protected async scanKit(firstColour: BrandColour = 'bgColor'): Promise<void> {
    // No result leaves the current colours and `scanDone` as they were.
    const scannedColours = await this.colourScanService.go(this.branding(), firstColour);
    if (!scannedColours) return;

    const { bgColor, textColor, highlight } = scannedColours;
    this.scanDone.set(true);
    this.changeColours({ bgColor, textColor, highlight, tabBarLinks: textColor });
  }

  protected selectColourField(key: BrandColour): void {
    const canBeEdited = key !== 'highlightContrast';
    if (canBeEdited) {
      this.selectedColour.set(key);
    } else {
      // This explains why the colour can't be changed.
      void this.editColour(key);
    }
  }

  /** Opens the colour picker for the selected field. */
  protected async pickColor(): Promise<void> {
    if (!this.selectedColour()) {
      this.showMessage('branding.noColour', 'branding.selectColour');
      return;
    }
    // The picker is opened by a click on its own button. `usePickedColour` then stores the colour
    // under the selected key.
    const openButton = this.colourPicker()?.nativeElement.querySelector('button');
    openButton?.click();
  }

  protected usePickedColour(colour: string): void {
    const key = this.selectedColour();
    if (key) {
      this.changeColours({ [key]: colour });
    }
  }

  protected async editColour(key: BrandColour | '' = this.selectedColour()): Promise<void> {
    if (!key) {
      this.showMessage('branding.noColour', 'branding.selectColour');
      return;
    }

    // Only the native app offers the camera, so a browser goes straight to the palette. If the
    // person cancels, neither branch runs.
    const method = this.isNative ? await this.chooseMethod() : 'pick';
    if (method === 'scan') {
      await this.scanKit(key);
    } else if (method === 'pick') {
      await this.pickFromPalette(key);
    }
  }

  private async pickFromPalette(key: BrandColour): Promise<void> {
    if (key === 'highlightContrast') {
      this.showMessage('branding.sorry', 'branding.canNoChange');
      return;
    }
    const currentClub = this.club();
    if (!currentClub) return;

    // While the website colours are still loading, the palette opens without them.
    const moreColors = this.sitePalette() ?? [];
    const colour = await this.modals.open(colourPalette, { currentClub, moreColors });
    if (!colour) return;

    // This depends on the exact text "#333" from `getTextColor`. If that method returned the same
    // grey in another notation, pale colours would be accepted here.
    const needsDarkText = this.generalUtils.getTextColor(colour) === '#333';
    // Only the second colour is refused for being pale, since it must contrast with white. The
    // other fields accept light colours.
    const isTooPale = key === 'highlight' && needsDarkText;
    if (isTooPale) {
      this.showMessage('branding.sorry', 'branding.mustContrastWithWhite');
    } else {
      this.changeColours({ [key]: colour });
    }
  }

  protected toggleBrandedChat(): void {
    this.changeColours({ brandedChat: !this.brandedChat() });
  }

  private chooseMethod(): Promise<'pick' | 'scan' | undefined> {
    const buttonTexts = { cancel: '', pick: 'branding.pick', scan: 'branding.scan' };
    return this.alerts.ask('branding.scanOrPick', undefined, buttonTexts);
  }

  private showMessage(header: string, message: string): void {
    void this.alerts.showMessage(header, message);
  }

  private changeColours(colours: Branding): void {
    const club = this.club();
    if (!club) return;

    // Merges the new values into copies of the club and its branding, so colours that aren't named
    // keep their values. The copies are needed: a signal compares by identity, so changing the old
    // object in place would leave the preview and the warnings as they were.
    const changedClub = { ...club, branding: { ...club.branding, ...colours } };
    this.club.set(changedClub);
    const isCurrentClub = !this.onBoarding();
    // The preview shows the current club. A new club isn't the current one yet.
    if (isCurrentClub) {
      this.appBranding.updateTempBranding(changedClub);
    }
  }
}
