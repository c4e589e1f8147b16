// The thread that reads a web page.
import { parentPort, workerData } from "node:worker_threads";
import { readPageText, type WebPage } from "./web-page/page-text.ts";

parentPort?.postMessage(readPageText(workerData as WebPage));
