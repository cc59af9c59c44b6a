/** The pages of the website editor, each of which may have a tutorial of its own. */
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
  /** Keys of the dictionary, like the descriptions. */
  title: string;
  steps: TutorialStep[];
}

export interface TutorialStep {
  /** A file in assets/tutorials_svgs. */
  svg: string;
  /** May carry formatting. */
  description: string;
  /** Where the text box points. */
  calloutPOS?: 'right' | 'center';
  /** Lengths that place the box over what it explains. */
  posTop?: string;
  posBottom?: string;
  posRight?: string;
  posLeft?: string;
}
