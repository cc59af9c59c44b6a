/** The pages on which a family registers, by the last part of their path. */
export const StepPaths = {
  whoJoins: 'page1',
  familyMembers: 'page2',
  playerDetails: 'page3',
  guardianDetails: 'page4',
  sendRegistration: 'page5',
} as const;
