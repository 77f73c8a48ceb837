export {}; // publishes nothing yet
