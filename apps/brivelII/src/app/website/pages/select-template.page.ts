/*
 * Guides the webmaster through up to two steps, choosing a template and then its settings, and
 * closes with both as a TemplateChoice. The configureTemplate signal decides which step is
 * visible. For a template with settings, the confirm button is used twice: submitTemplate first
 * fills in defaults and shows the settings, and then closes the modal with them. If a page is
 * passed in, ngOnInit loads its template and a copy of its settings and starts at the second step.
 */
import { Component, computed, input, type OnInit, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { ClubRecord } from '@common/wire/session';
import type { PageTemplate, SitePage, SitePageData } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { ConfigureTemplateComponent } from '../components/configure-template.component';
import { type TemplateChoice, templateIcons } from '../data/template-choice';

/**
 * Offered to every club, ahead of the special templates.
 */
const commonTemplates: PageTemplate[] = ['Information', 'Calendar', 'Contact', 'News article', 'News index'];
/**
 * Written in lower case because needsSettings converts the name before it searches here: "News
 * index" is found as "news index". A name with capitals in this list would never match.
 */
const templatesWithSettings = ['calendar', 'contact', 'news index', 'competition', 'nvplay'];

/** Further templates for developers. In Brivel's own club, all webmasters can also select the template "categories". */
function specialTemplates({ club, dravoVoucherId }: ClubRecord): PageTemplate[] {
  const isDev = Environment.devApp;
  const { competitions, liveGames } = Environment.websiteClubs;
  const hasCompetitions = competitions.includes(club);
  // A club with competitions also gets the live games, even if it isn't in the liveGames list.
  const hasLiveGames = hasCompetitions || liveGames.includes(club);
  const isBrivelClub = dravoVoucherId === Environment.brivelDravoVoucherId;
  // Outside the developer app the function ends here, so the templates below aren't offered there.
  if (!isDev) return isBrivelClub ? ['categories'] : [];

  // For developers, a club with competitions gets home, Competition, LiveGames, NVPlay and
  // categories. A club with neither gets home, NVPlay and categories.
  const templates: PageTemplate[] = ['home'];
  if (hasCompetitions) {
    templates.push('Competition');
  }
  if (hasLiveGames) {
    templates.push('LiveGames');
  }
  templates.push('NVPlay', 'categories');
  return templates;
}

/** Lets the webmaster choose the template of a page and its settings. */
@Component({
  selector: 'app-select-template',
  imports: [ionic, ModalHeadComponent, ConfigureTemplateComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'website.template.choose' | translate"
      [showBackButton]="configureTemplate()"
      (backClicked)="configureTemplate.set(false)"
    />
    <ion-content>
      @if (anchorText() || pageName()) {
        <p class="soft">{{ anchorText() && anchorText() + ' › ' }}{{ pageName() }}</p>
      }
      @if (configureTemplate()) {
        <app-configure-template
          [template]="templateName()"
          [data]="data() ?? {}"
          (dataChange)="data.set($event)"
        />
      } @else {
        <div class="tiles" role="radiogroup" [attr.aria-label]="'website.template.choose' | translate">
          @for (tile of availableTemplates(); track tile) {
            <button
              type="button"
              role="radio"
              class="card"
              [attr.aria-checked]="tile === templateName()"
              [class.active]="tile === templateName()"
              (click)="selectTemplate(tile)"
            >
              <ion-icon [name]="templateIcons[tile]" />
              <strong>{{ 'website.templates.' + tile | translate }}</strong>
              <span class="soft">{{ 'website.template.about.' + tile | translate }}</span>
            </button>
          }
        </div>
        @if (isDev) {
          <p class="soft">[{{ currentClub().club }}]</p>
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!templateName()" (click)="submitTemplate()">{{
          'website.template.confirm' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .tiles {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(150px, 1fr));
      gap: var(--space-3);
    }
    .tiles button {
      display: grid;
      align-content: start;
      gap: var(--space-1);
      text-align: start;
    }
    .tiles ion-icon {
      color: var(--first-text);
      font-size: 32px;
    }
    .active {
      box-shadow: 0 0 0 2.5px var(--first-text);
    }
  `,
})
export class SelectTemplateComponent extends ModalScreen<TemplateChoice> implements OnInit {
  readonly anchorText = input.required<string>();
  readonly pageName = input.required<string>();
  readonly currentClub = input.required<ClubRecord>();
  /** The page whose settings are edited. Without it, the person first chooses a template. */
  readonly pageData = input<SitePage>();

  protected readonly availableTemplates = computed(() => [
    ...commonTemplates,
    ...specialTemplates(this.currentClub()),
  ]);
  protected readonly templateIcons = templateIcons;
  protected readonly isDev = Environment.devApp;
  /**
   * Empty until a template is chosen, which keeps the confirm button disabled.
   */
  protected readonly templateName = signal<PageTemplate>('');
  /** A copy of the page's settings, so that cancelling changes nothing. */
  protected readonly data = signal<SitePageData | undefined>(undefined);
  /**
   * The back button changes just this signal, so settings that were already entered remain in data
   * until a tile is tapped.
   */
  protected readonly configureTemplate = signal(false);
  private readonly needsSettings = computed(() =>
    templatesWithSettings.includes(this.templateName().toLowerCase()),
  );

  /**
   * Inputs aren't set yet while the constructor runs, so the page is read here. It is read once: a
   * later change of the input doesn't replace what the person has entered.
   */
  ngOnInit(): void {
    const page = this.pageData();
    if (!page) return;
    this.templateName.set(page.template);
    // The clone is deep, so nested lists such as teamIds aren't shared with the page either.
    this.data.set(structuredClone(page.data));
    this.configureTemplate.set(true);
  }

  /**
   * Clears the settings, because each template has its own fields. This also applies when the
   * selected tile is tapped again, and makes submitTemplate start from the defaults.
   */
  protected selectTemplate(name: PageTemplate): void {
    this.templateName.set(name);
    this.data.set(undefined);
  }

  protected async submitTemplate(): Promise<void> {
    const pageData = this.data();
    // Data that is still undefined shows that the settings step hasn't been reached. "Calendar"
    // gets its defaults here and closes on the second confirmation, while "Information" skips this
    // block and closes on the first.
    if (!pageData && this.needsSettings()) {
      this.data.set(this.defaultSettings());
      this.configureTemplate.set(true);
      return;
    }

    // For a template without settings, the pageData property is left out instead of being set to
    // undefined.
    const choice: TemplateChoice = { templateName: this.templateName() };
    if (pageData) {
      choice.pageData = pageData;
    }
    await this.close(choice);
  }

  /**
   * Gives the settings form a complete object to start from. submitTemplate calls it only for
   * templates that need settings.
   */
  private defaultSettings(): SitePageData {
    // Shared by the two templates that also have an introduction and tab colours.
    const colours = { introText: '', tabColour: '', tabSelectedColour: '' };
    switch (this.templateName()) {
      case 'Calendar':
        // An empty list of teams means all teams, including future ones.
        return { fixtures: true, training: false, socials: true, teamIds: [] };
      case 'Contact':
        return { locations: [], phoneNumber: '' };
      case 'Competition':
        return { newsSectionIds: [], competitionIdentifier: '', ...colours };
      case 'NVPlay':
        return { nvPlayCustomerId: '', widget: '', county: '', matchIds: '', ...colours };
      default:
        // Of the templates with settings, "News index" is the one that ends up here. Its name
        // isn't among the cases above.
        return { newsSectionIds: [], incTeamsNewsSection: true, incMatchReports: true };
    }
  }
}
