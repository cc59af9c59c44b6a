/** How many characters a line may have, such as a name or a title. The app's fields end there; the server refuses more. */
export const longestLine = 255;

/** The same of what may have several lines, and of all that isn't named here. */
export const MAX_TEXT_LENGTH = 10_000;

/** Of an address on the web. */
export const longestAddress = 2000;

const lines = [
  'firstName',
  'lastName',
  'fullName',
  'displayName',
  'displayname',
  'clubName',
  'teamName',
  'playerName',
  'name',
  'title',
  'subtitle',
  'heading',
  'label',
  'tag',
  'subject',
  'emailSubject',
  'welcomeSubject',
  'email',
  'phone',
  'phoneNumber',
  'mobileNumber',
  'number',
  'e164Number',
  'gender',
  'dob',
  'dateOfBirth',
  'occupation',
  'relationshipType',
  'relationshipToPlayer',
  'position',
  'shirtNo',
  'userType',
  'clubRole',
  'address1',
  'address2',
  'address3',
  'city',
  'state',
  'postCode',
  'country',
  'countryName',
  'timezone',
  'venueName',
  'matchLocation',
  'meetLocation',
  'opponent',
  'opposition',
  'folderName',
  'groupDisplayName',
  'currency',
  'countryCode',
  'accountsReference',
  'emailUserName',
  'listName',
  'pageName',
  'sponsorName',
];

const longest = new Map<string, number>([
  ...lines.map((field): [string, number] => [field, longestLine]),
  // It may hold markup.
  ['message', 20_000],
  // The score of a match has each ball.
  ['homeScore', 100_000],
  ['awayScore', 100_000],
  // Whole mails and pages.
  ['dataMap', 500_000],
  ['emailHTML', 500_000],
  ['emailText', 500_000],
  ['templateData', 500_000],
  ['registration', 500_000],
  ['jsonInput', 500_000],
  ['userDetails', 500_000],
  ['content', 5_000_000],
]);

/** How many characters a text in a field of this name may have: where it isn't named, as many as what the field lies in. */
export const maxLengthOf = (field: string, around = MAX_TEXT_LENGTH): number => longest.get(field) ?? around;
