declare module "*.css";

// The origins of the dashboards that the publisher offers; build.mjs fills them in.
declare const DASHBOARD_ORIGINS: string[];
