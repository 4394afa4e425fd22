import "@fontsource/inter/400.css";
import "@fontsource/inter/500.css";
import "@fontsource/inter/600.css";
import "./ui/tokens.css";
import "./ui/ui.css";
import "./app/app.css";
import { createRoot } from "react-dom/client";
import { App } from "./app/App";
import { probe } from "./client/clients";

void probe();
createRoot(document.getElementById("root")!, {
  onCaughtError: (error) => reportError(error),
}).render(<App />);
