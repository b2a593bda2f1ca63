/** What the plain-language home asks about before it offers something. */
export interface HomeFacts {
  /** Somebody would answer. Otherwise every tile opens its form. */
  hasAssistant: boolean;
  /** The company has said what it does, or has worked for a while without. */
  isSetUp: boolean;
}
