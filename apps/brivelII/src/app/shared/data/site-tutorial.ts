/** The pages of the website editor that can have a tutorial. */
export type SiteTutorialView =
  | 'SITE_SETTINGS'
  | 'TEAMS_SETTINGS'
  | 'TEAMS_SETTINGS_MOBILE'
  | 'ADD_SPONSORS'
  | 'HEADER_FOOTER'
  | 'PAGE_BUILDER'
  | 'DIY_PAGE'
  | 'DIY_PAGE_MOBILE'
  | 'FEATURED_REEL'
  | 'FEATURED_REEL_MOBILE';

export interface SiteTutorial {
  /** A translation key, like the descriptions of the steps. */
  title: string;
  steps: TutorialStep[];
}

export interface TutorialStep {
  /** The name of a file in `assets/tutorials_svgs`. */
  svg: string;
  /** A translation key. The text may contain HTML. */
  description: string;
  /** The position of the arrow on the text box. */
  calloutPOS?: 'right' | 'center';
  /** The CSS position of the text box on the picture. */
  posTop?: string;
  posBottom?: string;
  posRight?: string;
  posLeft?: string;
}
