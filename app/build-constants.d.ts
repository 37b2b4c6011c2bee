/** Set by the build: true in what the installers ship, which takes no addresses from the environment. */
declare const PACKAGED_BUILD: boolean;
