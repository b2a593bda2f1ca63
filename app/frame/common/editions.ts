// The trades that have screens of their own, and how a company says in its industry that it is one of them. A word counts
// wherever it stands: "realt" finds realty and realtors.
export const editions = {
  travel_agency: ['travel', 'cruise', 'tour'],
  law_firm: ['law', 'legal', 'attorney'],
  real_estate: ['real estate', 'realt', 'property', 'brokerage'],
  construction: ['construction', 'contractor', 'builder', 'remodel'],
  church: [
    'church',
    'ministr',
    'parish',
    'congregation',
    'chapel',
    'diocese',
    'synagogue',
    'mosque',
    'temple',
    'fellowship',
    'religious',
    'worship',
  ],
  nonprofit: ['non-profit', 'nonprofit', 'not-for-profit', 'charit', 'foundation'],
  preschool: [
    'preschool',
    'pre-school',
    'pre-k',
    'daycare',
    'day care',
    'childcare',
    'child care',
    'early learning',
    'early education',
    'early childhood',
    'nursery',
    'montessori',
    'learning center',
  ],
} as const;

export type Edition = keyof typeof editions;
