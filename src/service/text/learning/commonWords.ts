/** What a speech engine knows that doesn't tell which words it knows. A swap of two of them changes what is said, not how it is spelled. */
export const COMMON_WORDS: ReadonlySet<string> = new Set(
  `about after again all also and another any are back because been before being between both but came can come could
  day did does down each even every few first for from get give good got had has have her here him his how into its
  just knew know last less like look made make many might more most much must never new next not now off okay one only
  other our out over own said same saw say see she should some still take than that the their them then there these
  they think this thought through time too took two under use very want was way well went were what when where which
  while who why will with work would year yes you your`.split(/\s+/),
);
